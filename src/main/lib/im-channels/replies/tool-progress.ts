import path from 'node:path';
import { resolveManagedToolCanonicalName } from '#main/lib/agent-engines/harness-storage/harness-tools.ts';
import { webSearchToolName } from '#main/lib/host-tools/web-search/web-search-tool.ts';
import { redactKnownTokens } from '#main/lib/permissions/command-intent/command-secrets.ts';
import { cutText } from '#shared/cut-text.ts';
import { isRecord } from '#shared/json.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { ToolAction, ToolProgressStep } from '../framework/plugins/reply-records.ts';

/** A tool call as an observer of the turn sees it. */
interface ObservedToolCall {
  name: string;
  input?: unknown;
}

export const DEFAULT_DETAIL_LIMIT = 120;
export const SEARCH_DETAIL_LIMIT = 80;
/** What follows is never shown, so it is not examined. */
const maxExaminedLength = 8000;

const actions: Readonly<Record<string, ToolAction>> = {
  Bash: 'execute-command',
  WebSearch: 'search-web',
  [webSearchToolName]: 'search-web',
  WebFetch: 'fetch-web',
  Read: 'read-file',
  Write: 'write-file',
  Edit: 'edit-file',
  Glob: 'search-files',
  Grep: 'search-files',
  search_files: 'search-files',
};

/** The lengths are bounded, so that a long text cannot stall the process. */
const sensitiveName =
  String.raw`[\w-]{0,64}?(?:authorization|token|secret|passw(?:or)?d|passphrase|credential|` +
  String.raw`(?:api|access|private)[_-]?key)[\w-]{0,64}`;
const value = String.raw`(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^\s"';&|,}]+)`;
/** Matches `NAME=value`, `"name": "value"` and `Name: scheme value`. */
const assignment = new RegExp(
  String.raw`(?<![\w-])(${sensitiveName})["']?\s{0,9}[=:]\s{0,9}` +
    String.raw`(?:(?:bearer|basic|digest|token)\s+)?${value}`,
  'gi',
);
const option = new RegExp(String.raw`(?<![\w-])(--?${sensitiveName})\s+(?!-)${value}`, 'gi');
const cookies = /\b((?:set-)?cookie)\s*:[^"'\n]*/gi;
const authorizationRest = /(authorization=\*{3})[^\s"']+/gi;
const bearer = /\bbearer\s+[\w.~+/=-]+/gi;
const urlPassword = /(?<=:\/\/)[^\s/@"']+(?=@)/g;
/** A web address can contain such a path too. */
const homeDirectory = /(?:\/Users|\/home)(?<!https?:\/\/[^\s"']{0,300})\/[^/\s"']+\//g;
const windowsHomeDirectory = /[a-z]:\\Users\\[^\\\s"']+\\/gi;

/** Returns the call under the tool's own name, looking through the lazy call tool. */
export function normalizeObservedToolCall<Call extends ObservedToolCall>(call: Call): Call {
  const name = canonicalToolName(call.name);
  if (name !== lazyCallToolName) return name === call.name ? call : { ...call, name };
  const { input } = call;
  if (!isRecord(input) || typeof input.toolName !== 'string') return call;
  return {
    ...call,
    name: canonicalToolName(input.toolName),
    input: input.arguments ?? input.input,
  };
}

export function resolveToolAction(toolName: string): ToolAction {
  return (Object.hasOwn(actions, toolName) && actions[toolName]) || 'run-tool';
}

/** Describes a call in a few words that may leave the computer, or returns undefined. */
export function extractSafeDetail(toolName: string, input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  const read = (...fields: string[]): string | undefined =>
    fields.map((field) => input[field]).find((text) => typeof text === 'string');
  switch (resolveToolAction(toolName)) {
    case 'execute-command':
      return sanitizeFreeText(read('command'), DEFAULT_DETAIL_LIMIT);
    case 'search-web':
      return sanitizeFreeText(read('query'), SEARCH_DETAIL_LIMIT);
    case 'fetch-web':
      return URL.parse(read('url') ?? '')?.hostname || undefined;
    case 'read-file':
    case 'write-file':
    case 'edit-file':
      // The Windows rules accept both separators.
      return path.win32.basename(read('file_path', 'path') ?? '') || undefined;
    case 'search-files':
      return sanitizeFreeText(read('pattern', 'query'), SEARCH_DETAIL_LIMIT);
    case 'run-tool':
      return undefined;
  }
}

/** Returns the text on one line, without credentials and home directories, or undefined if nothing is left. */
export function sanitizeFreeText(text: string | undefined, limit: number): string | undefined {
  if (!text) return undefined;
  const safe = hideHomeDirectories(
    redactKnownTokens(
      text
        .slice(0, maxExaminedLength)
        .replaceAll(cookies, '$1=***')
        .replaceAll(assignment, '$1=***')
        .replaceAll(option, '$1=***')
        .replaceAll(authorizationRest, '$1')
        .replaceAll(bearer, 'Bearer ***')
        .replaceAll(urlPassword, '***'),
    ),
  )
    .replaceAll(/\s+/g, ' ')
    .trim();
  if (safe === '') return undefined;
  return safe.length > limit ? `${cutText(safe, limit)}…` : safe;
}

export function hideHomeDirectories(text: string): string {
  return text.replaceAll(homeDirectory, '~/').replaceAll(windowsHomeDirectory, '~\\');
}

/** Returns the step that describes a call to people outside the desktop. */
export function toToolProgressStep(toolCallId: string, call: ObservedToolCall): ToolProgressStep {
  const { name: toolName, input } = normalizeObservedToolCall(call);
  return {
    toolName,
    toolCallId,
    action: resolveToolAction(toolName),
    safeDetail: extractSafeDetail(toolName, input),
    state: 'running',
  };
}

/** Gateway tools are known by their own names, whatever prefix the engine adds. */
function canonicalToolName(name: string): string {
  const managed = resolveManagedToolCanonicalName(name);
  if (managed) return managed;
  return name.startsWith(builtinToolPrefix) ? name.slice(builtinToolPrefix.length) : name;
}
