import path from 'node:path';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { resolveJudgedEntry } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { isCheckCleanUp, isOwnCheckFolder } from './documents/check-files.ts';
import { type DocumentCommand, readDocumentCommand } from './documents/document-command.ts';
import type { GuardedTurn } from './guarded-turn.ts';
import { isReadOnly } from './read-only-calls.ts';
import { readRelayedCalls } from './relayed-command.ts';
import { isRepeatable } from './repeatable-command.ts';
import { type ExportedVariables, usesReplacedPrograms } from './replaced-programs.ts';
import { taskMessageToolName } from './task-message.ts';

/** Describes what a guarded tool call would do. Symbolic links in paths are resolved. */
export type ToolAction =
  | {
      kind: 'command';
      command: string;
      directory: string;
      /** True if the command at most reads in the task's folder or an attached document. It needs no approval. */
      isReadOnly: boolean;
      /** True if the programs may be others than their names say, so that no rule for the names holds. */
      usesReplacedPrograms: boolean;
      /** Set for a call of an office script that changes nothing outside the task's folder. */
      document?: DocumentCommand;
      /** Set for a sandboxed command that at most reads and calls tools which ask by themselves. It does the same. */
      relayedCalls?: string;
      environment: TurnPolicy['executionEnvironment'];
    }
  | {
      kind: 'file-change' | 'file-read';
      path: string;
      /** The folder that a task-wide approval covers: the task's own, or the one that holds the file. */
      folder: string;
      isHidden: boolean;
    }
  | { kind: 'folder-search'; path: string }
  | {
      kind: 'deletion';
      paths: string[];
      /** True if these are only files with which the agent has checked a document. */
      isCleanUp?: boolean;
    }
  | { kind: 'web-page'; url: string }
  | { kind: 'tool'; toolName: string; connector?: string; name: string };

interface GuardedCall {
  turn?: Pick<GuardedTurn, 'policy'>;
  toolName: string;
  input: Record<string, unknown>;
  /** The real path that the call wants to touch. It touches no other one after the approval. */
  path?: string;
  /** The same path, if it lies outside the session's directories. */
  blockedPath?: string;
  /** The task's folder, against which relative paths are resolved. */
  cwd: string;
  /** The folder in which a command would start. */
  directory: string;
  exported?: ExportedVariables;
  isAttached?: (file: string) => boolean;
}

export async function readToolAction(call: GuardedCall): Promise<ToolAction> {
  const { toolName, input, blockedPath, cwd } = call;
  const files = new FileAccess(cwd);
  if (toolName === 'Bash') {
    const command = String(input.command);
    const directory = await files.resolve(call.directory);
    const place = { directory, taskFolder: cwd, files, isAttached: call.isAttached };
    const { exported = new Map() } = call;
    const document = await readDocumentCommand(command, { ...place, exported });
    const isReplaced = usesReplacedPrograms(command, exported);
    const isHarmless =
      document?.effect === 'none' ||
      (!isReplaced &&
        ((await isReadOnly(command, place)) || (await isCheckCleanUp(command, place))));
    return {
      kind: 'command',
      command,
      directory,
      isReadOnly: isHarmless,
      usesReplacedPrograms: isReplaced,
      document,
      relayedCalls: await readRelayedCalls(command, { policy: call.turn?.policy, exported, place }),
      environment: call.turn?.policy.executionEnvironment ?? 'local',
    };
  }
  if (toolName === 'WebFetch') return { kind: 'web-page', url: String(input.url) };
  if (toolName === 'Write' || toolName === 'Edit') {
    const file = call.path ?? (await files.resolve(String(input.file_path)));
    return { kind: 'file-change', ...describeFile(file, cwd) };
  }
  if (blockedPath) {
    if (toolName !== 'Read') return { kind: 'folder-search', path: blockedPath };
    return { kind: 'file-read', ...describeFile(blockedPath, cwd) };
  }
  const name = toolName.replace(builtinToolPrefix, '').replace(/^mcp__/, '');
  if (toolName === builtinToolPrefix + safeDeleteToolName) {
    const entries = [input.paths].flat().map((file) => resolveJudgedEntry(String(file), cwd));
    const paths = await Promise.all(entries);
    const areOwn = await Promise.all(paths.map((file) => isOwnCheckFolder(file, cwd)));
    return { kind: 'deletion', paths, isCleanUp: areOwn.every(Boolean) };
  }
  const [connector, ...rest] = name.split('__');
  if (rest.length === 0) return { kind: 'tool', toolName, name };
  return { kind: 'tool', toolName, connector, name: rest.join('__') };
}

/**
 * Returns the key of the calls that one task-wide approval covers, or undefined if the action needs approval
 * every time.
 */
export function coverageOf(action: ToolAction): string | undefined {
  const key = (...words: string[]): string => JSON.stringify([action.kind, ...words]);
  switch (action.kind) {
    case 'command':
      if (action.document) return key('documents', action.document.folder);
      // Only a sandbox or virtual machine confines what the agent may have written into a script since the approval.
      return action.environment !== 'local' ||
        (!action.usesReplacedPrograms && isRepeatable(action.command))
        ? key(action.command, action.directory, action.environment)
        : undefined;
    case 'file-change':
    case 'file-read':
      return action.isHidden ? undefined : key(action.folder);
    case 'folder-search':
      return key(action.path);
    case 'web-page':
      return key(new URL(action.url).host);
    case 'tool':
      // Each message to another task is read before it is sent.
      return action.toolName === builtinToolPrefix + taskMessageToolName
        ? undefined
        : key(action.toolName);
    case 'deletion':
      return undefined;
  }
}

/**
 * Returns whether an action that a task-wide approval could cover is kept in the task's folder: by the sandbox, or
 * because the approval would hold for that folder.
 */
export function isConfined(
  { kind }: ToolAction,
  coverage: string | undefined,
  taskFolder: string,
  { executionEnvironment }: Pick<TurnPolicy, 'executionEnvironment'>,
): boolean {
  if (coverage === undefined) return false;
  const isSandboxed = executionEnvironment === 'sandbox';
  if (isSandboxed && (kind === 'command' || kind === 'web-page')) return true;
  return (JSON.parse(coverage) as string[]).at(-1) === taskFolder;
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
    // Hidden files hold settings, keys and scripts that other programs run.
    isHidden: shown.split(path.sep).some((segment) => segment.startsWith('.')),
  };
}
