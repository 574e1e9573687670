import { isShellTool } from '#main/lib/permissions/policy/shell-verdict.ts';
import { extractBashCommandArtifactPaths } from '#shared/artifacts/shell-results.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import { isRecord } from '#shared/json.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { builtinServerName, builtinToolPrefix } from '#shared/mcp/tool-names.ts';

export interface ToolCall {
  name: string;
  input?: unknown;
}

interface ClassifiedCall {
  type: 'skill' | 'connector' | 'builtin' | 'tool';
  name: string;
}

/** What a tool counts as in the statistics. */
export interface ToolClass {
  /** "skill", "connector", "builtin" for the application's own tools, or "engine" for those of the engine. */
  family: 'skill' | 'connector' | 'builtin' | 'engine';
  /** The name under which the calls of a tool are counted. It holds nothing that the user has written. */
  key: string;
  eligible: boolean;
  /** "lazy" if the agent found the tool by a search. */
  callPath?: 'lazy';
}

const maxCallNameLength = 128;
const maxWrappers = 3;
const presentFilesName = 'nuvikwork_file_present_files';
const fileTools: ReadonlySet<string> = new Set(['Edit', 'Write', 'create_file']);

/** Returns the tool's name as the gateway knows it. */
export function normalizeToolName(name: string): string {
  return name.startsWith(builtinToolPrefix) ? name.slice(builtinToolPrefix.length) : name;
}

/** Returns the call that the tool for searched tools passes on, at most three of them deep. */
export function unwrapLazyMcpToolCall(call: ToolCall, depth = 0): ToolCall {
  const { name, input } = call;
  if (depth >= maxWrappers || normalizeToolName(name) !== lazyCallToolName) return call;
  const toolName = isRecord(input) ? input.toolName : undefined;
  if (!isRecord(input) || !isText(toolName)) return call;
  return unwrapLazyMcpToolCall(
    { name: toolName, input: input.arguments ?? input.input },
    depth + 1,
  );
}

/** Says which skill, connector or tool a call has used, and which plugin has brought it. */
export function classifyToolCall(given: ToolCall): {
  calls: ClassifiedCall[];
  pluginNames: string[];
} {
  const call = unwrapLazyMcpToolCall(given);
  if (normalizeToolName(call.name) !== 'Skill') {
    const { family, key } = classifyTool(call.name);
    const type = family === 'engine' ? 'tool' : family;
    return { calls: [{ type, name: key.slice(0, maxCallNameLength) }], pluginNames: [] };
  }
  const [first = '', ...rest] = (readSkillName(call.input) ?? '').split(':');
  const name = (rest.length > 0 ? rest.join(':') : first).slice(0, maxCallNameLength);
  if (!name) return { calls: [], pluginNames: [] };
  const pluginNames = rest.length > 0 ? [first.slice(0, maxCallNameLength)] : [];
  return { calls: [{ type: 'skill', name }], pluginNames };
}

/** Returns what a tool counts as. A connector's tool has the connector's name in front of its own. */
export function classifyTool(name: string): Pick<ToolClass, 'family' | 'key'> {
  const own = normalizeToolName(name);
  if (own === 'Skill') return { family: 'skill', key: own };
  const key = own.replace(/^mcp__/, '');
  if (key.includes('__')) return { family: 'connector', key };
  const isOwn = own !== name || own.startsWith('nuvikwork_');
  return isOwn
    ? { family: 'builtin', key: `${builtinServerName}_${key}` }
    : { family: 'engine', key };
}

/** Returns the name of the skill that a call of the skill tool loads. */
export function readSkillName(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  return [input.skill, input.name].find(isText);
}

/** Returns the files that a call writes or shows, as far as its input names them. */
export function extractToolArtifactPaths({ name, input }: ToolCall): string[] {
  if (!isRecord(input)) return [];
  const own = normalizeToolName(name);
  if (fileTools.has(own)) return [input.file_path].filter(isText);
  if (isShellTool(name)) {
    return isText(input.command) ? extractBashCommandArtifactPaths(input.command) : [];
  }
  if (name.includes(presentFilesName)) return listPaths(input.files, ['file_path', 'path']);
  if (own === channelToolNames.sendMedia) {
    return [...listPaths(input.images, []), ...listPaths(input.files, ['path', 'file_path'])];
  }
  return [];
}

/** Reads the entries that are paths, or that have one in the first of the fields that is set. */
function listPaths(entries: unknown, fields: readonly string[]): string[] {
  if (!Array.isArray(entries)) return [];
  return entries.flatMap((entry: unknown) => {
    if (isText(entry)) return [entry];
    return isRecord(entry) ? (fields.map((field) => entry[field]).find(isText) ?? []) : [];
  });
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
