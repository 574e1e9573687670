import path from 'node:path';
import { safeDeleteToolName } from '#main/lib/host-tools/safe-delete/safe-delete-tool.ts';
import { builtinServerName } from '#main/lib/mcp/turn-tools.ts';
import { isPathInside } from '#main/lib/system/path-inside.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';

/** What a guarded tool call would do. Paths are real ones. */
export type ToolAction =
  | { kind: 'command'; command: string; directory: string }
  | { kind: 'file-change' | 'file-read'; path: string; isHidden: boolean }
  | { kind: 'folder-search'; path: string }
  | { kind: 'deletion'; paths: string[] }
  | { kind: 'web-page'; url: string }
  | { kind: 'tool'; toolName: string; connector?: string; name: string };

interface GuardedCall {
  toolName: string;
  input: Record<string, unknown>;
  /** The path outside the session's directories that it wants to touch. */
  blockedPath?: string;
  /** Against which relative paths count. */
  cwd: string;
  /** In which a command would start. */
  directory: string;
}

const builtinPrefix = `mcp__${builtinServerName}__`;

export async function readToolAction(call: GuardedCall): Promise<ToolAction> {
  const { toolName, input, blockedPath, cwd } = call;
  if (toolName === 'Bash') {
    return { kind: 'command', command: String(input.command), directory: call.directory };
  }
  if (toolName === 'WebFetch') return { kind: 'web-page', url: String(input.url) };
  if (toolName === 'Write' || toolName === 'Edit') {
    const files = new FileAccess(cwd);
    const file = blockedPath ?? (await files.resolve(String(input.file_path)));
    return { kind: 'file-change', path: file, isHidden: isHidden(file, await files.resolve('.')) };
  }
  if (blockedPath) {
    if (toolName !== 'Read') return { kind: 'folder-search', path: blockedPath };
    return { kind: 'file-read', path: blockedPath, isHidden: isHidden(blockedPath) };
  }
  const name = toolName.replace(builtinPrefix, '').replace(/^mcp__/, '');
  if (name === safeDeleteToolName) {
    return { kind: 'deletion', paths: [input.paths].flat().map(String) };
  }
  const [connector, ...rest] = name.split('__');
  if (rest.length === 0) return { kind: 'tool', toolName, name };
  return { kind: 'tool', toolName, connector, name: rest.join('__') };
}

/** The name by which the application knows its own tool, if it is one. */
export function readBuiltinToolName(toolName: string): string | undefined {
  const name = toolName.replace(builtinPrefix, '');
  return name === toolName || name.includes('__') ? undefined : name;
}

/**
 * What a yes for the whole task covers: calls with the same coverage, and nothing else. Undefined for
 * actions that need their own yes each time.
 */
export function coverageOf(action: ToolAction): string | undefined {
  const key = (...words: string[]): string => JSON.stringify([action.kind, ...words]);
  switch (action.kind) {
    case 'command':
      return key(action.command, action.directory);
    case 'file-change':
    case 'file-read':
      return action.isHidden ? undefined : key(path.dirname(action.path));
    case 'folder-search':
      return key(action.path);
    case 'web-page':
      return key(new URL(action.url).host);
    case 'tool':
      return key(action.toolName);
    case 'deletion':
      return undefined;
  }
}

export function isChange({ kind }: ToolAction): boolean {
  return !['file-read', 'folder-search', 'web-page'].includes(kind);
}

/** Hidden files are what programs keep for themselves: settings, keys, and things that they run. */
function isHidden(file: string, workingDirectory = '/'): boolean {
  const isInside = isPathInside(workingDirectory, file);
  const shown = isInside ? path.relative(workingDirectory, file) : file;
  return shown.split(path.sep).some((segment) => segment.startsWith('.'));
}
