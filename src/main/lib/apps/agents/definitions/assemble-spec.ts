import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { AGENT_HOOKS_PERMISSION } from '#shared/apps/permissions.ts';
import type { AppAgentHook, AppToolCatalog } from '#shared/apps/tool-catalog.ts';
import { isRecord } from '#shared/json.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import { type AgentSpec, createAgentSpecDigest, normalizeAgentSpec } from './agent-spec.ts';

const maxTitleLength = 256;
const maxTextLength = 8192;
const maxQuickActions = 64;

const agentHomeSchema = z.strictObject({
  welcome: z.strictObject({
    title: z.string().trim().min(1).max(maxTitleLength),
    description: z.string().max(maxTextLength).optional(),
  }),
  quickActions: z
    .array(
      z.strictObject({
        id: z.string(),
        label: z.string().trim().min(1).max(maxTitleLength),
        prompt: z.string().trim().min(1).max(maxTextLength),
        type: z.literal('task'),
        submit: z.literal('auto'),
      }),
    )
    .max(maxQuickActions),
});

/** What the page of an agent shows before the first message. */
type AgentHome = Readonly<z.infer<typeof agentHomeSchema>>;

/** The agent that an installed version of an application has described. */
export interface AssembledAgentDefinition {
  readonly origin: {
    readonly appId: string;
    readonly installationId: string;
    readonly operationId: string;
  };
  readonly spec: AgentSpec;
  readonly digest: string;
  readonly agentHooks: readonly AppAgentHook[];
  /** True if the application adds something to each turn of its agent. */
  readonly hasContext: boolean;
  readonly legacyHome?: AgentHome;
}

/** Turns what an application's `provideAgent` returns into its main agent. */
export function assembleAgentSpec(
  provided: unknown,
  {
    appId,
    installationId,
    operationId,
    manifest,
  }: Pick<InstalledApp, 'appId' | 'installationId' | 'operationId'> & {
    readonly manifest: Pick<InstalledApp['manifest'], 'name' | 'permissions'>;
  },
  catalog: Pick<AppToolCatalog, 'tools' | 'agentHooks' | 'definitionCallbacks'>,
): AssembledAgentDefinition {
  const legacyHome = parseLegacyAgentHome(provided);
  const defaults = { appId, title: manifest.name };
  const { instructions, capabilities } = normalizeAgentSpec(provided, defaults);
  // The application chooses neither the identity nor the version of its main agent.
  const spec = normalizeAgentSpec({ instructions, capabilities }, defaults);
  const declared = new Set(catalog.tools.map(({ name }) => name));
  const used = [
    ...capabilities.tools.map(({ name }) => name),
    ...capabilities.subagents.flatMap(({ tools }) => tools),
  ];
  const unknownTool = used.find((name) => !declared.has(name));
  if (unknownTool !== undefined) {
    throw invalidSpec(`Agent Tool is not declared: ${unknownTool}`);
  }
  const agentHooks = catalog.agentHooks.filter(({ owner }) => owner.kind === 'main');
  if (agentHooks.length > 0 && !manifest.permissions.includes(AGENT_HOOKS_PERMISSION)) {
    throw invalidSpec('Agent Hooks require permission');
  }
  return Object.freeze({
    origin: Object.freeze({ appId, installationId, operationId }),
    spec,
    digest: createAgentSpecDigest(spec),
    agentHooks: Object.freeze(agentHooks),
    hasContext: catalog.definitionCallbacks.provideAgentContext,
    ...(legacyHome && { legacyHome }),
  });
}

/** Returns the home of an agent whose application describes it in the form of earlier versions. */
export function parseLegacyAgentHome(provided: unknown): AgentHome | undefined {
  const presentation = isRecord(provided) ? provided.presentation : undefined;
  if (!isRecord(presentation)) return undefined;
  const { title, description, suggestedPrompts = [] } = presentation;
  if (!Array.isArray(suggestedPrompts)) return undefined;
  const quickActions = suggestedPrompts.map((suggested: unknown, index) => {
    const { label, prompt } = isRecord(suggested) ? suggested : {};
    return { id: `legacy-agent-prompt-${index}`, label, prompt, type: 'task', submit: 'auto' };
  });
  const welcome = { title, ...(description !== undefined && { description }) };
  return agentHomeSchema.safeParse({ welcome, quickActions }).data;
}

function invalidSpec(message: string): AgentCapabilityError {
  return new AgentCapabilityError('INVALID_AGENT_SPEC', message);
}
