import type { FileEntrypoint } from '#shared/apps/manifest.ts';
import type { AppToolAnnotations, AppToolMetadata } from '#shared/apps/tool-catalog.ts';
import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import { AppStructureError, requireRecord, requireRecordOf } from '#shared/apps/structure.ts';
import { A2UI_MIME_TYPE, isValidA2uiResourceUri } from '#shared/embedded-apps/forms.ts';
import { isPlainRecord } from '#shared/json.ts';
import { normalizeFileEntrypoints } from './file-entrypoints.ts';
import { normalizeNuvikWorkViewCsp } from './view-security.ts';

const fileUiKey = 'nuvikwork/ui';
const maxUriLength = 8192;
// eslint-disable-next-line no-control-regex
const forbiddenInUri = /[\u0000-\u0020\u007f]/;

type Metadata = Readonly<Record<string, unknown>>;

/** Throws unless the value consists of plain JSON data without cycles. */
export function assertJsonValue(value: unknown, field: string): void {
  if (!isGeneratedJsonValue(value)) throw new AppStructureError(`${field} must be JSON`);
}

function requireMetadata(value: unknown, label: string): Metadata {
  const metadata = requireRecord(value, label);
  assertJsonValue(metadata, label);
  return metadata;
}

/** Returns the metadata that a tool declares itself. The host adds the rest from its `mcpApp` and `visibility`. */
export function normalizeLocalMcpAppsToolMetadata(tool: Metadata): AppToolMetadata {
  const { resultFormat, _meta, annotations } = tool;
  if (resultFormat !== undefined && resultFormat !== 'mcp') {
    throw new AppStructureError('Tool resultFormat must be mcp');
  }
  const meta =
    _meta === undefined
      ? undefined
      : normalizeToolFileEntrypoints(requireMetadata(_meta, 'Tool _meta'), tool);
  const declaresUi = meta?.ui !== undefined && !isA2uiToolMetadata(meta.ui, tool);
  if (declaresUi || (meta && 'ui/resourceUri' in meta)) {
    throw new AppStructureError('Tool UI metadata is generated from mcpApp and visibility');
  }
  return Object.freeze({
    ...(resultFormat !== undefined && { resultFormat }),
    ...(meta && { _meta: meta }),
    ...(annotations !== undefined && {
      annotations: normalizeLocalMcpAppsToolAnnotations(annotations),
    }),
  });
}

/** Returns the metadata with its file entry points in their normal form, behind the others. */
export function normalizeToolFileEntrypoints(meta: Metadata, tool: Metadata): Metadata {
  const ui = meta[fileUiKey];
  if (!isPlainRecord(ui) || ui.entrypoints === undefined) return meta;
  if (!Array.isArray(ui.entrypoints)) {
    throw new AppStructureError(`Tool ${fileUiKey}.entrypoints must be an array`);
  }
  const entrypoints: readonly unknown[] = ui.entrypoints;
  const files = readFileEntrypoints(meta);
  if (files.length > 0) {
    if (tool.mcpApp === undefined) {
      throw new AppStructureError('Tool file entrypoint requires mcpApp');
    }
    assertFileInputSchema(readInputSchema(tool));
  }
  const others = entrypoints.filter((entry) => !isFileEntrypoint(entry));
  return { ...meta, [fileUiKey]: { ...ui, entrypoints: [...others, ...files] } };
}

/** Returns the file types that a tool opens, as its metadata declares them. */
export function readFileEntrypoints(meta: Metadata = {}): readonly FileEntrypoint[] {
  const ui = meta[fileUiKey];
  const entrypoints: readonly unknown[] =
    isPlainRecord(ui) && Array.isArray(ui.entrypoints) ? ui.entrypoints : [];
  return normalizeFileEntrypoints(entrypoints.filter(isFileEntrypoint), 'Tool file entrypoint');
}

function isFileEntrypoint(entrypoint: unknown): boolean {
  return isPlainRecord(entrypoint) && entrypoint.type === 'file';
}

/** Returns the tool's input schema, which file tools may declare in another place. */
export function readInputSchema({ inputSchema, input }: Metadata): unknown {
  return inputSchema ?? (isPlainRecord(input) ? input.jsonSchema : undefined);
}

/** Throws unless a tool with this input can be called with nothing but a file. */
export function assertFileInputSchema(schema: unknown): void {
  const file = readObjectSchema(schema, ['file'])?.file;
  const properties = readObjectSchema(file, ['name', 'resourceUri']);
  const isText = (property: unknown): boolean =>
    isPlainRecord(property) && property.type === 'string';
  if (isText(properties?.name) && isText(properties?.resourceUri)) return;
  throw new AppStructureError(
    'File Tool must accept required file { name, resourceUri } without other required parameters',
  );
}

/** Returns the properties of an object schema that requires exactly the given ones. */
function readObjectSchema(schema: unknown, names: readonly string[]): Metadata | undefined {
  if (!isPlainRecord(schema) || schema.type !== 'object') return undefined;
  const { required, properties } = schema;
  if (!Array.isArray(required) || !isPlainRecord(properties)) return undefined;
  const isExact =
    new Set(required).size === names.length && names.every((name) => required.includes(name));
  return isExact ? properties : undefined;
}

/** Tests for the metadata of a tool whose result describes an A2UI surface. */
export function isA2uiToolMetadata(ui: unknown, tool: Metadata): boolean {
  if (tool.resultFormat !== 'mcp' || tool.mcpApp !== undefined || !isPlainRecord(ui)) return false;
  const { resourceUri, mimeType, ...others } = ui;
  if (mimeType !== A2UI_MIME_TYPE || Object.keys(others).length > 0) return false;
  return isValidA2uiResourceUri(resourceUri);
}

const hints = ['readOnlyHint', 'destructiveHint', 'idempotentHint', 'openWorldHint'];

export function normalizeLocalMcpAppsToolAnnotations(value: unknown): AppToolAnnotations {
  const annotations = requireRecordOf(value, ['title', ...hints], 'Tool annotations');
  for (const [key, annotation] of Object.entries(annotations)) {
    if (typeof annotation === (key === 'title' ? 'string' : 'boolean')) continue;
    throw new AppStructureError(`Tool annotations.${key} has an invalid type`);
  }
  return Object.freeze({ ...annotations });
}

/** Returns the metadata of the page that shows a tool's result. */
export function normalizeLocalMcpAppsResourceMeta(value: unknown): Metadata {
  const field = 'mcpApp._meta';
  const meta = requireMetadata(value, field);
  if (meta.ui === undefined) return meta;
  const { csp, prefersBorder } = requireRecordOf(meta.ui, ['csp', 'prefersBorder'], `${field}.ui`);
  if (prefersBorder !== undefined && typeof prefersBorder !== 'boolean') {
    throw new AppStructureError(`${field}.ui.prefersBorder must be a boolean`);
  }
  const ui = {
    ...(csp !== undefined && { csp: normalizeNuvikWorkViewCsp(csp, `${field}.ui.csp`) }),
    ...(prefersBorder !== undefined && { prefersBorder }),
  };
  return { ...meta, ui };
}

/** Throws unless the address names the resource to which a shown MCP App is bound. A query may follow. */
export function assertMcpAppResourceUri(uri: unknown, boundResource: string): void {
  if (typeof uri !== 'string' || uri.length > maxUriLength || forbiddenInUri.test(uri)) {
    throw new AppStructureError('MCP App resource URI is invalid');
  }
  const url = URL.parse(uri);
  const isBound =
    url?.protocol === 'ui:' &&
    !uri.includes('#') &&
    !url.username &&
    !url.password &&
    !url.port &&
    uri.split('?', 1)[0] === boundResource;
  if (!isBound)
    throw new AppStructureError('MCP App resource URI must identify the bound resource');
}
