import { isRecord } from '../json.ts';

type ByEngine<Value> = Partial<Record<string, Value>>;

/** Maps the host's tool names to each engine's own. */
export const NATIVE_TOOL_NAMES_BY_ENGINE = {
  opencode: {
    Bash: 'bash',
    Read: 'read',
    Write: 'write',
    Edit: 'edit',
    Glob: 'glob',
    Grep: 'grep',
    WebFetch: 'webfetch',
    TodoWrite: 'todowrite',
    Skill: 'skill',
    Agent: 'task',
    AskUserQuestion: 'question',
  },
  vudivadaz: {
    Bash: 'run_shell_command',
    Read: 'read_file',
    Write: 'write_file',
    Edit: 'edit',
    Glob: 'glob',
    Grep: 'grep_search',
    WebFetch: 'web_fetch',
    TodoWrite: 'todo_write',
    Skill: 'skill',
    Agent: 'agent',
    AskUserQuestion: 'ask_user_question',
  },
  codex: {
    Bash: 'exec_command',
    Read: 'view_image',
    Edit: 'apply_patch',
    TodoWrite: 'update_plan',
    AskUserQuestion: 'request_user_input',
  },
} satisfies ByEngine<Record<string, string>>;

// OpenCode spells the path "filePath" in a tool call and "filepath" in its permission request.
const openCodePath = { filePath: 'file_path', filepath: 'file_path' };

/** Maps native input fields to the host's, by engine and by the host's name for the tool. */
export const PARAM_RENAMES_BY_ENGINE: ByEngine<Partial<Record<string, Record<string, string>>>> = {
  opencode: {
    Read: openCodePath,
    Write: openCodePath,
    Edit: {
      ...openCodePath,
      oldString: 'old_string',
      newString: 'new_string',
      replaceAll: 'replace_all',
    },
    Grep: { include: 'glob' },
    Skill: { name: 'skill' },
  },
  vudivadaz: { Read: { absolute_path: 'file_path' } },
  codex: { Bash: { cwd: 'workdir' }, Read: { path: 'file_path' } },
};

/** Returns the host's name for an engine's tool. MCP tools are named "mcp__server__tool". */
export function normalizeEngineToolName(
  engineId: string,
  toolName: string,
  hostMcpServerNames: Iterable<string> = [],
): string {
  const nativeNames: ByEngine<Record<string, string>> = NATIVE_TOOL_NAMES_BY_ENGINE;
  const known = Object.entries(nativeNames[engineId] ?? {}).find(([, name]) => name === toolName);
  if (known) return known[0];
  if (engineId !== 'opencode') return toolName;
  const [server] = [...hostMcpServerNames]
    .filter((name) => toolName.startsWith(`${name}_`))
    .sort((a, b) => b.length - a.length);
  return server ? `mcp__${server}__${toolName.slice(server.length + 1)}` : toolName;
}

function renamesOf(engineId: string, toolName: string): Map<string, string> {
  const hostName = normalizeEngineToolName(engineId, toolName);
  return new Map(Object.entries(PARAM_RENAMES_BY_ENGINE[engineId]?.[hostName] ?? {}));
}

/** Returns a tool's input with the host's field names. The tool may be given by either of its names. */
export function normalizeEngineToolInput(
  engineId: string,
  toolName: string,
  input: unknown,
): unknown {
  const renames = renamesOf(engineId, toolName);
  if (renames.size === 0 || !isRecord(input)) return input;
  return Object.fromEntries(
    Object.entries(input).map(([field, value]) => [renames.get(field) ?? field, value]),
  );
}

/** Returns an input that the host replaced with the engine's field names. Throws if that is ambiguous. */
export function projectEngineToolInputReplacement(
  engineId: string,
  toolName: string,
  nativeInput: unknown,
  replacement: Record<string, unknown>,
): Record<string, unknown> {
  const renames = [...renamesOf(engineId, toolName)];
  const projected = new Map<string, unknown>();
  for (const [field, value] of Object.entries(replacement)) {
    const candidates = renames.filter(([, host]) => host === field).map(([native]) => native);
    const present = candidates.filter(
      (native) => isRecord(nativeInput) && Object.hasOwn(nativeInput, native),
    );
    const [name = field, other] = present.length > 0 ? present : candidates;
    if (other !== undefined) throw new Error(`Ambiguous native tool input field: ${field}`);
    if (projected.has(name)) throw new Error(`Conflicting native tool input field: ${name}`);
    projected.set(name, structuredClone(value));
  }
  return Object.fromEntries(projected);
}

const bookkeepingTools: ByEngine<string[]> = {
  opencode: ['invalid'],
  codex: ['list_mcp_resources', 'list_mcp_resource_templates', 'write_stdin', 'tool_search'],
};

/**
 * Returns false for an engine's own bookkeeping, which means nothing to the user, and for a call that starts a
 * sub-agent, because the sub-agent is shown in its place.
 */
export function shouldProjectEngineToolToConversation(engineId: string, toolName: string): boolean {
  const startsSubAgent = normalizeEngineToolName(engineId, toolName) === 'Agent';
  return !startsSubAgent && !bookkeepingTools[engineId]?.includes(toolName);
}
