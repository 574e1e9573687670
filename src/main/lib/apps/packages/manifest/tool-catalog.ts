import type { AppManifest } from '#shared/apps/manifest.ts';
import {
  AppStructureError,
  isDeclarationIdentifier,
  isDisplayText,
  isServiceId,
  type LocalizedText,
  requireIdentifier,
  requireRecord,
  requireRecordOf,
  requireText,
} from '#shared/apps/structure.ts';
import type {
  AppAgentHook,
  AppCommand,
  AppContract,
  AppDefinitionCallbacks,
  AppEvent,
  AppTool,
  AppToolCatalog,
  AppToolOwner,
  AppToolVisibility,
  JsonSchema,
} from '#shared/apps/tool-catalog.ts';
import { validateJsonSchema, validateToolSchema } from '#shared/embedded-apps/tool-schemas.ts';
import { isPlainRecord } from '#shared/json.ts';
import { APP_SERVICE_ID, createAppServerName } from '../../constants.ts';
import {
  assertJsonValue,
  assertMcpAppResourceUri,
  normalizeLocalMcpAppsResourceMeta,
  normalizeLocalMcpAppsToolMetadata,
  readInputSchema,
} from './tool-metadata.ts';

const maxTools = 256;
const maxMembers = 256;
const maxHooks = 64;
const maxDescriptionLength = 8192;
const maxSummaryLength = 1024;
const maxVersionLength = 512;
const maxDisplayNameLength = 120;

/** Returns the checked Tool Catalog of an application. Throws at its first fault, so that no tool is left out. */
export function normalizeToolCatalog(
  document: unknown,
  { id, runtime }: Pick<AppManifest, 'id' | 'runtime'>,
): AppToolCatalog {
  const keys = [
    'contract',
    'tools',
    'agentHooks',
    'definitionCallbacks',
    'viewCloseLifecycle',
    'fileOpenWithLifecycle',
  ];
  const catalog = requireRecordOf(document, keys, 'Tool Catalog');
  const { contract, viewCloseLifecycle, fileOpenWithLifecycle } = catalog;
  const tools = requireList(catalog.tools, maxTools, 'Tool Catalog tools').map((tool, index) =>
    normalizeTool(tool, `Tool Catalog tool ${index}`, id),
  );
  const hooks = requireList(catalog.agentHooks ?? [], maxHooks, 'Tool Catalog agentHooks');
  const agentHooks = hooks.map((hook, index) => normalizeHook(hook, `agentHooks.${index}`));
  assertUnique(tools, 'tool');
  const hasService = (owner: AppToolOwner): boolean =>
    owner.kind === 'main' || (owner.serviceId === APP_SERVICE_ID && runtime.service !== undefined);
  const orphan = tools.find(({ owner }) => !hasService(owner));
  if (orphan) {
    throw new AppStructureError(`Tool Catalog references an undeclared service: ${orphan.name}`);
  }
  if (!agentHooks.every(({ owner }) => hasService(owner))) {
    throw new AppStructureError('Tool Catalog references an undeclared service: agentHooks');
  }
  if (viewCloseLifecycle !== undefined && viewCloseLifecycle !== 'prepare-commit-v1') {
    throw new AppStructureError('Unsupported View close lifecycle');
  }
  if (
    fileOpenWithLifecycle !== undefined &&
    !(fileOpenWithLifecycle === 'prepared-save-v1' && viewCloseLifecycle)
  ) {
    throw new AppStructureError('File open lifecycle requires the complete View close lifecycle');
  }
  return Object.freeze({
    ...(contract !== undefined && { contract: normalizeContract(contract) }),
    tools: Object.freeze(tools),
    agentHooks: Object.freeze(agentHooks),
    definitionCallbacks: normalizeDefinitionCallbacks(catalog.definitionCallbacks),
    ...(viewCloseLifecycle && { viewCloseLifecycle }),
    ...(fileOpenWithLifecycle && { fileOpenWithLifecycle }),
  });
}

const toolKeys = [
  'owner',
  'name',
  'description',
  'displayName',
  'inputNames',
  'inputSchema',
  'input',
  'outputSchema',
  'visibility',
  'resultFormat',
  'annotations',
  '_meta',
  'mcpApp',
];

function normalizeTool(value: unknown, label: string, appId: string): AppTool {
  const tool = requireRecordOf(value, toolKeys, label);
  const name = requireIdentifier(tool.name, `${label}.name`);
  const displayName = normalizeToolDisplayName(tool.displayName, name);
  return Object.freeze({
    owner: normalizeOwner(tool.owner, `${label}.owner`),
    name,
    ...(displayName && { displayName }),
    ...(isPlainRecord(tool.inputNames) && {
      inputNames: normalizeInputNames(tool.inputNames, name),
    }),
    description: requireText(tool.description, maxDescriptionLength, `${label}.description`),
    inputSchema: requireToolSchema(readInputSchema(tool), `${label}.inputSchema`),
    ...(tool.outputSchema !== undefined && {
      outputSchema: requireToolSchema(tool.outputSchema, `${label}.outputSchema`),
    }),
    visibility: normalizeVisibility(tool.visibility, name),
    ...normalizeLocalMcpAppsToolMetadata(tool),
    ...(tool.mcpApp !== undefined && { mcpApp: normalizeMcpApp(tool.mcpApp, label, appId) }),
  });
}

function normalizeMcpApp(
  value: unknown,
  label: string,
  appId: string,
): NonNullable<AppTool['mcpApp']> {
  const { resourceUri, _meta } = requireRecordOf(
    value,
    ['resourceUri', '_meta'],
    `${label}.mcpApp`,
  );
  const base = `ui://${createAppServerName(appId)}/`;
  if (typeof resourceUri !== 'string' || !resourceUri.startsWith(base) || resourceUri === base) {
    throw new AppStructureError(`${label}.mcpApp.resourceUri must be a resource below ${base}`);
  }
  assertMcpAppResourceUri(resourceUri, resourceUri);
  return Object.freeze({
    resourceUri,
    ...(_meta !== undefined && { _meta: normalizeLocalMcpAppsResourceMeta(_meta) }),
  });
}

export function normalizeOwner(value: unknown, field: string): AppToolOwner {
  const { kind, serviceId, ...others } = isPlainRecord(value) ? value : {};
  const isExact = Object.keys(others).length === 0;
  if (kind === 'main' && isExact && serviceId === undefined) return Object.freeze({ kind });
  if (kind !== 'service' || !isExact) throw new AppStructureError(`${field} is invalid`);
  if (!isServiceId(serviceId)) throw new AppStructureError(`${field}.serviceId is invalid`);
  return Object.freeze({ kind, serviceId });
}

export function normalizeVisibility(
  visibility: unknown,
  toolName: string,
): readonly AppToolVisibility[] {
  const isAudience = (value: unknown): value is AppToolVisibility =>
    value === 'model' || value === 'app';
  if (
    !Array.isArray(visibility) ||
    visibility.length < 1 ||
    visibility.length > 2 ||
    !visibility.every(isAudience)
  ) {
    throw new AppStructureError(`Tool Catalog visibility is invalid: ${toolName}`);
  }
  if (new Set(visibility).size < visibility.length) {
    throw new AppStructureError(`Tool Catalog visibility is duplicated: ${toolName}`);
  }
  return Object.freeze([...visibility]);
}

export function normalizeToolDisplayName(
  displayName: unknown,
  toolName: string,
): LocalizedText | undefined {
  if (displayName === undefined) return undefined;
  const { en, zh, ...others } = isPlainRecord(displayName) ? displayName : {};
  if (en === undefined || zh === undefined || Object.keys(others).length > 0) {
    const message = `Tool Catalog displayName must contain exactly en and zh: ${toolName}`;
    throw new AppStructureError(message);
  }
  if (!isDisplayText(en, maxDisplayNameLength) || !isDisplayText(zh, maxDisplayNameLength)) {
    throw new AppStructureError(`Tool Catalog displayName is invalid: ${toolName}`);
  }
  return Object.freeze({ en, zh });
}

function normalizeInputNames(
  names: Record<string, unknown>,
  toolName: string,
): NonNullable<AppTool['inputNames']> {
  const named = Object.entries(names).flatMap(([word, shown]) => {
    const text = normalizeToolDisplayName(shown, `${toolName}.${word}`);
    return text ? [[word, text] as const] : [];
  });
  return Object.freeze(Object.fromEntries(named));
}

export function normalizeContract(value: unknown): AppContract {
  const label = 'Tool Catalog contract';
  const keys = ['id', 'version', 'commands', 'events'];
  const { id, version, commands, events } = requireRecordOf(value, keys, label);
  return Object.freeze({
    id: requireIdentifier(id, `${label}.id`),
    version: requireText(version, maxVersionLength, `${label}.version`),
    commands: normalizeContractMembers(commands, 'command', normalizeCommand),
    events: normalizeContractMembers(events, 'event', normalizeEvent),
  });
}

/** Returns the commands or events of a contract. `build` reads what belongs to their kind. */
export function normalizeContractMembers<Member extends { readonly name: string }>(
  members: unknown,
  kind: 'command' | 'event',
  build: (member: Record<string, unknown>, name: string, label: string) => Member,
): readonly Member[] {
  if (!Array.isArray(members) || members.length > maxMembers) {
    throw new AppStructureError(`Tool Catalog ${kind}s must be a bounded array`);
  }
  const normalized = Array.from(members, (value: unknown, index) => {
    const label = `Tool Catalog ${kind} ${index}`;
    const member = requireRecord(value, label);
    if (!isDeclarationIdentifier(member.name)) {
      throw new AppStructureError(`${label}.name must be an identifier`);
    }
    return Object.freeze(build(member, member.name, label));
  });
  assertUnique(normalized, kind);
  return Object.freeze(normalized);
}

function normalizeCommand(value: Record<string, unknown>, name: string, label: string): AppCommand {
  const keys = ['name', 'summary', 'inputSchema', 'outputSchema', 'progressSchema'];
  const command = requireRecordOf(value, keys, label);
  return {
    name,
    summary: requireText(command.summary, maxSummaryLength, `${label}.summary`),
    inputSchema: requireSchema(command.inputSchema, `${label}.inputSchema`),
    outputSchema: requireSchema(command.outputSchema, `${label}.outputSchema`),
    ...(command.progressSchema !== undefined && {
      progressSchema: requireSchema(command.progressSchema, `${label}.progressSchema`),
    }),
  };
}

function normalizeEvent(value: Record<string, unknown>, name: string, label: string): AppEvent {
  const event = requireRecordOf(value, ['name', 'summary', 'payloadSchema'], label);
  return {
    name,
    summary: requireText(event.summary, maxSummaryLength, `${label}.summary`),
    payloadSchema: requireSchema(event.payloadSchema, `${label}.payloadSchema`),
  };
}

function normalizeHook(value: unknown, field: string): AppAgentHook {
  const hook = requireRecord(value, field);
  assertJsonValue(hook, field);
  return Object.freeze({ ...hook, owner: normalizeOwner(hook.owner, `${field}.owner`) });
}

const callbackNames = ['provideAgent', 'provideAgentContext', 'provideHome', 'onInstall'] as const;

function normalizeDefinitionCallbacks(value: unknown): AppDefinitionCallbacks {
  const flags =
    value === undefined ? {} : requireRecordOf(value, callbackNames, 'Definition callbacks');
  const [provideAgent, provideAgentContext, provideHome, onInstall] = callbackNames.map((name) => {
    const flag = value === undefined ? false : flags[name];
    if (typeof flag !== 'boolean') throw new AppStructureError('Definition callbacks are invalid');
    return flag;
  }) as [boolean, boolean, boolean, boolean];
  return Object.freeze({ provideAgent, provideAgentContext, provideHome, onInstall });
}

function requireToolSchema(value: unknown, label: string): JsonSchema {
  const result = validateToolSchema(value);
  if (result.valid) return result.value;
  throw new AppStructureError(`${label} is invalid: ${result.message}`);
}

function requireSchema(value: unknown, label: string): JsonSchema {
  if (value === undefined) throw new AppStructureError(`${label} is missing`);
  const result = validateJsonSchema(value);
  if (result.valid) return result.value;
  throw new AppStructureError(`${label} is invalid: ${result.message}`);
}

function requireList(value: unknown, maxLength: number, label: string): readonly unknown[] {
  if (Array.isArray(value) && value.length <= maxLength) return value;
  throw new AppStructureError(`${label} must be an array of at most ${maxLength} entries`);
}

function assertUnique(members: readonly { readonly name: string }[], kind: string): void {
  const names = new Set<string>();
  for (const { name } of members) {
    if (names.has(name)) throw new AppStructureError(`Tool Catalog ${kind} is duplicated: ${name}`);
    names.add(name);
  }
}
