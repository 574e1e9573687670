import { builtinServerName } from '#shared/mcp/tool-names.ts';
import { NATIVE_TOOL_NAMES_BY_ENGINE } from '#shared/agent-engines/native-tools.ts';

const MAIN_SESSION_MCP_SERVER_NAME = builtinServerName;
const NUVIKWORK_MANAGED_MCP_SERVER = builtinServerName;
const NUVIKWORK_CANONICAL_TOOL_NAMES = {
  imageGeneration: 'nuvikwork_image_gen',
  webSearch: 'nuvikwork_web_search',
  mediaRead: 'nuvikwork_media_read',
  mediaTask: 'nuvikwork_media_task',
};

/** These native tools call their vendors' services, so the host's own take their place. */
export const DENIED_MEDIA_AND_SEARCH_TOOLS: Partial<Record<string, string[]>> = {
  opencode: ['websearch', 'codesearch'],
  vudivadaz: ['web_search', 'image_gen'],
  codex: ['web_search', 'image_generation'],
};

/** Returns the canonical name of a managed tool under any engine's spelling, or undefined for other tools. */
export function resolveManagedToolCanonicalName(toolName: string): string | undefined {
  const { imageGeneration, webSearch } = NUVIKWORK_CANONICAL_TOOL_NAMES;
  if (['ImageGen', 'image_gen'].includes(toolName)) return imageGeneration;
  if (['WebSearch', 'web_search', 'websearch'].includes(toolName)) return webSearch;
  const prefixes = [`mcp__${NUVIKWORK_MANAGED_MCP_SERVER}__`, `${NUVIKWORK_MANAGED_MCP_SERVER}_`];
  const prefix = prefixes.find((each) => toolName.startsWith(each)) ?? '';
  const name = toolName.slice(prefix.length);
  return Object.values(NUVIKWORK_CANONICAL_TOOL_NAMES).includes(name) ? name : undefined;
}

const mcpToolName = /^mcp__(?=[\w-]+$)([\w-]+)__([\w-]+)$/;

function nativeNameOf(engine: 'opencode' | 'vudivadaz', toolName: string): string | undefined {
  const names = new Map<string, string>(Object.entries(NATIVE_TOOL_NAMES_BY_ENGINE[engine]));
  const isNative = toolName === '*' || [...names.values()].includes(toolName);
  return isNative ? toolName : names.get(toolName);
}

function requireManagedTool(toolName: string): string {
  const name = resolveManagedToolCanonicalName(toolName);
  if (!name) throw new Error(`Unsupported host sub-agent tool: ${toolName}`);
  return name;
}

/** Returns OpenCode's name for a tool of the host. Throws if it has none. */
export function projectOpencodeTool(toolName: string): string {
  const native = nativeNameOf('opencode', toolName);
  if (native) return native;
  if (mcpToolName.test(toolName)) return toolName.replace(mcpToolName, '$1_$2');
  return `${NUVIKWORK_MANAGED_MCP_SERVER}_${requireManagedTool(toolName)}`;
}

/** Returns Nuvik Code's name for a tool of the host. Throws if it has none. */
export function projectNuvikTool(
  toolName: string,
  mcpNames: ReadonlyMap<string, string> = new Map(),
): string {
  const native = nativeNameOf('vudivadaz', toolName);
  const known = native && native !== toolName ? native : (mcpNames.get(toolName) ?? native);
  if (known) return known;
  return mcpToolName.test(toolName)
    ? toolName
    : buildNuvikMcpToolName(requireManagedTool(toolName));
}

const maxToolNameLength = 63;

/** Returns the name that Nuvik Code gives a tool of the gateway. It shortens and hashes names that models refuse. */
export function buildNuvikMcpToolName(toolName: string): string {
  const name = `mcp__${MAIN_SESSION_MCP_SERVER_NAME}__${toolName}`;
  if (name.length <= maxToolNameLength && /^[A-Za-z][\w-]*$/.test(name)) return name;
  let hash = 2_166_136_261;
  for (let index = 0; index < name.length; index++) {
    hash = Math.imul(hash ^ name.charCodeAt(index), 16_777_619);
  }
  const suffix = `_${(hash >>> 0).toString(36).padStart(7, '0')}`;
  return name.replace(/[^\w-]/g, '_').slice(0, maxToolNameLength - suffix.length) + suffix;
}
