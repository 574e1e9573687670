import path from 'node:path';
import { safeDeleteToolName } from '#main/lib/host-tools/safe-delete/safe-delete-tool.ts';
import { builtinServerName } from '#main/lib/mcp/turn-tools.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isReadOnly } from './read-only-calls.ts';

/** What a guarded tool call would do. Paths are real ones. */
export type ToolAction =
  | {
      kind: 'command';
      command: string;
      directory: string;
      /** It does no more than the tools that list files, which nobody is asked about. */
      isReadOnly: boolean;
    }
  | {
      kind: 'file-change' | 'file-read';
      path: string;
      /** In which a yes for the whole task counts: the task's own, or the one that holds the file. */
      folder: string;
      isHidden: boolean;
    }
  | { kind: 'folder-search'; path: string }
  | { kind: 'deletion'; paths: string[] }
  | { kind: 'web-page'; url: string }
  | { kind: 'tool'; toolName: string; connector?: string; name: string };

interface GuardedCall {
  toolName: string;
  input: Record<string, unknown>;
  /** The path outside the session's directories that it wants to touch. */
  blockedPath?: string;
  /** The task's folder, against which relative paths count. */
  cwd: string;
  /** In which a command would start. */
  directory: string;
}

const builtinPrefix = `mcp__${builtinServerName}__`;

export async function readToolAction(call: GuardedCall): Promise<ToolAction> {
  const { toolName, input, blockedPath, cwd } = call;
  const files = new FileAccess(cwd);
  if (toolName === 'Bash') {
    const command = String(input.command);
    const directory = await files.resolve(call.directory);
    const place = { directory, taskFolder: cwd, files };
    return { kind: 'command', command, directory, isReadOnly: await isReadOnly(command, place) };
  }
  if (toolName === 'WebFetch') return { kind: 'web-page', url: String(input.url) };
  if (toolName === 'Write' || toolName === 'Edit') {
    const file = blockedPath ?? (await files.resolve(String(input.file_path)));
    return { kind: 'file-change', ...describeFile(file, cwd) };
  }
  if (blockedPath) {
    if (toolName !== 'Read') return { kind: 'folder-search', path: blockedPath };
    return { kind: 'file-read', ...describeFile(blockedPath, cwd) };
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
      return action.isHidden ? undefined : key(action.folder);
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

export function isChange(action: ToolAction): boolean {
  if (action.kind === 'command') return !action.isReadOnly;
  return !['file-read', 'folder-search', 'web-page'].includes(action.kind);
}

function describeFile(file: string, taskFolder: string) {
  const isInTask = isPathInside(taskFolder, file);
  const shown = isInTask ? path.relative(taskFolder, file) : file;
  return {
    path: file,
    folder: isInTask ? taskFolder : path.dirname(file),
    // What programs keep for themselves: settings, keys, and things that they run.
    isHidden: shown.split(path.sep).some((segment) => segment.startsWith('.')),
  };
}
