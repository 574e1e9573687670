import { type CallToolResult, specTypeSchemas, type Tool } from '@modelcontextprotocol/client';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import { AppStructureError } from '#shared/apps/structure.ts';
import type { AppTool } from '#shared/apps/tool-catalog.ts';
import { isPlainRecord, isRecord } from '#shared/json.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';
import { defaultPackageLimits } from '../constants.ts';
import { canonicalizeEntryPath } from '../packages/archive/entry-paths.ts';
import { isA2uiToolMetadata } from '../packages/manifest/tool-metadata.ts';
import type { AppRuntimeDescription } from './installed-app.ts';

interface MetaOptions extends Pick<AppRuntimeDescription, 'appDisplayName'> {
  readonly mcpAppsEnabled: boolean;
}

/** Returns a tool of an application as connectors list theirs. */
export function toMcpTool(tool: AppTool, options: MetaOptions): Tool {
  const { name, description, inputSchema, outputSchema, annotations } = tool;
  return {
    name,
    description,
    inputSchema: structuredClone(inputSchema) as Tool['inputSchema'],
    ...(outputSchema && {
      outputSchema: structuredClone(outputSchema) as NonNullable<Tool['outputSchema']>,
    }),
    ...(annotations && { annotations: { ...annotations } }),
    _meta: buildToolMeta(tool, options),
  };
}

/** Says by what names users know a tool, which page shows its result, and who may call it. */
export function buildToolMeta(
  tool: AppTool,
  { appDisplayName, mcpAppsEnabled }: MetaOptions,
): Record<string, unknown> {
  const { _meta: meta, displayName, mcpApp, visibility } = tool;
  const a2ui = isA2uiToolMetadata(meta?.ui, { ...tool }) ? meta?.ui : undefined;
  return {
    ...meta,
    ...((displayName || appDisplayName) && {
      displayNames: {
        ...(displayName && { tool: displayName }),
        ...(appDisplayName && { app: appDisplayName }),
      },
    }),
    ui: {
      ...(mcpApp && mcpAppsEnabled && { resourceUri: mcpApp.resourceUri }),
      ...(isRecord(a2ui) && { resourceUri: a2ui.resourceUri, mimeType: a2ui.mimeType }),
      visibility: [...visibility],
    },
  };
}

/** Returns the path of an A2UI surface in its package. Throws unless the tool declares it for this host. */
export function parseA2uiResourceUri(ui: unknown, host: string, tool: AppTool): string {
  const uri = isRecord(ui) ? ui.resourceUri : undefined;
  const url = typeof uri === 'string' ? URL.parse(uri) : null;
  if (!url) throw new AppStructureError(`A2UI resource URI is invalid: ${tool.name}`);
  if (!isA2uiToolMetadata(ui, { ...tool }) || url.host !== host) {
    throw new AppStructureError(`A2UI resource declaration is invalid: ${tool.name}`);
  }
  try {
    const relative = decodePercent(url.pathname)?.slice(1) ?? '';
    return canonicalizeEntryPath(relative, defaultPackageLimits);
  } catch {
    throw new AppStructureError(`A2UI resource path is invalid: ${tool.name}`);
  }
}

/** Returns what a tool has returned in the form of the protocol. */
export function toToolCallResult(
  { name, outputSchema, resultFormat }: Pick<AppTool, 'name' | 'outputSchema' | 'resultFormat'>,
  returned: unknown,
): CallToolResult {
  const value = returned ?? null;
  if (resultFormat === 'mcp') {
    const checked = specTypeSchemas.CallToolResult['~standard'].validate(value);
    if (!checked.issues) return checked.value;
    const message = `The tool "${name}" returned no valid MCP result`;
    throw new AppRuntimeError('HANDLER_FAILED', message);
  }
  const isStructured = isPlainRecord(value);
  if (outputSchema && !isStructured) {
    const message = 'Desk Component tool declared outputSchema but returned a non-object result';
    throw new AppRuntimeError('HANDLER_FAILED', `${message}: ${name}`);
  }
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return {
    content: [{ type: 'text', text }],
    ...(isStructured && { structuredContent: value }),
  };
}

/** Runs a tool call until it returns, the time is up, or the caller cancels it. */
export async function waitForToolDeadline<Value>(
  timeoutMs: number,
  signal: AbortSignal | undefined,
  invoke: (signal: AbortSignal) => Promise<Value>,
): Promise<Value> {
  const deadlineAt = performance.now() + timeoutMs;
  const timedOut = (): AppRuntimeError =>
    new AppRuntimeError('INVOCATION_TIMEOUT', 'NKAPP Tool invocation timed out');
  let value: Value;
  try {
    value = await withDeadline(timeoutMs, invoke, { signal });
  } catch (error) {
    if (signal?.aborted) {
      const message = 'NKAPP Tool invocation was cancelled';
      throw new AppRuntimeError('INVOCATION_CANCELLED', message, { cause: signal.reason });
    }
    throw error instanceof DeadlineError ? timedOut() : error;
  }
  // A blocked process can get the answer before its timer fires.
  if (performance.now() > deadlineAt) throw timedOut();
  return value;
}

/** Returns the input with the names that the application shows to its users. */
export function listInput(
  names: AppTool['inputNames'],
  input: Record<string, unknown>,
  language: string,
): Record<string, unknown> {
  const nameOf = (word: string): string => {
    const name = names && Object.hasOwn(names, word) ? names[word] : undefined;
    return (language.startsWith('zh') ? name?.zh : name?.en) ?? word;
  };
  const show = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(show);
    if (isRecord(value)) return listInput(names, value, language);
    return typeof value === 'string' || typeof value === 'boolean' ? nameOf(String(value)) : value;
  };
  const entries = Object.entries(input).map(([name, value]) => [name, show(value)] as const);
  const named = Object.fromEntries(entries.map(([name, value]) => [nameOf(name), value]));
  // Two arguments with the same name would hide one of them.
  return Object.keys(named).length === entries.length ? named : Object.fromEntries(entries);
}
