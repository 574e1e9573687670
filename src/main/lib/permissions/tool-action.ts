import path from 'node:path';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { resolveJudgedEntry } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { findChangedPlaces } from './changed-places.ts';
import { type DocumentCommand, readDocumentCommands } from './documents/document-command.ts';
import type { GuardedTurn } from './guarded-turn.ts';
import { findNamedFiles } from './named-files.ts';
import { listNamedSites } from './named-sites.ts';
import { listReadFiles } from './read-only-calls.ts';
import { readRelayedCalls } from './relayed-command.ts';
import { type ExportedVariables, usesReplacedPrograms } from './replaced-programs.ts';
import { quoteForBash } from './shell-commands/quote-for-bash.ts';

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
      /** Not empty if the command only calls office scripts, which change no file but those in the task's folder and attached ones. */
      documents: readonly DocumentCommand[];
      /** Set for a sandboxed command that at most reads and calls tools which ask by themselves. It does the same. */
      relayedCalls?: string;
      /** What a command outside the sandbox reads or names, except for what the user has attached. The sandbox hides such files. */
      namedFiles: readonly string[];
      /** What a sandboxed command says that it writes to. The sandbox opens only the task's folders by itself. */
      changedPlaces: readonly string[];
      environment: TurnPolicy['executionEnvironment'];
      /** The variables that earlier commands have exported. */
      exported?: ExportedVariables;
      /** The websites that a sandboxed download names. Whoever approves the command lets it reach them. */
      sites?: readonly string[];
    }
  | {
      kind: 'file-change' | 'file-read';
      path: string;
      /** The folder that a task-wide approval covers: the task's own, or the one that holds the file. */
      folder: string;
      isHidden: boolean;
    }
  | { kind: 'folder-search'; path: string }
  | { kind: 'deletion'; paths: string[] }
  | { kind: 'web-page'; url: string }
  | {
      kind: 'tool';
      toolName: string;
      connector?: string;
      name: string;
      /** True if the tool neither sends, shares, pays nor deletes. */
      isRepeatable: boolean;
      /** The command line that a tool of the application runs in an account of the user's, with what is piped to it. */
      commandLine?: string;
    };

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
  isRepeatable?: boolean;
  isCommandLine?: boolean;
}

export async function readToolAction(call: GuardedCall): Promise<ToolAction> {
  const { toolName, input, blockedPath, cwd } = call;
  const files = new FileAccess(cwd);
  if (toolName === 'Bash') {
    const command = String(input.command);
    const directory = await files.resolve(call.directory);
    const place = { directory, taskFolder: cwd, files, isAttached: call.isAttached };
    const { exported = new Map() } = call;
    const documents = await readDocumentCommands(command, { ...place, exported });
    const isForDocuments = documents.length > 0;
    const isReplaced = usesReplacedPrograms(command, exported);
    const readFiles = isForDocuments
      ? documents.flatMap(({ files: named }) => named)
      : await listReadFiles(command, place);
    const isHarmless = isForDocuments
      ? documents.every(({ effect }) => effect === 'none')
      : !isReplaced && readFiles !== undefined;
    const environment = call.turn?.policy.executionEnvironment ?? 'local';
    const namedFiles =
      environment === 'local'
        ? (readFiles ?? (await findNamedFiles(command, directory, files)))
        : [];
    const relayedCalls = await readRelayedCalls(command, {
      policy: call.turn?.policy,
      exported,
      place,
    });
    const isOrdinary = !isForDocuments && !isHarmless && !isReplaced && relayedCalls === undefined;
    return {
      kind: 'command',
      command,
      directory,
      isReadOnly: isHarmless,
      usesReplacedPrograms: isReplaced,
      documents,
      relayedCalls,
      changedPlaces:
        environment === 'sandbox' && isOrdinary ? await findChangedPlaces(command, files) : [],
      namedFiles: namedFiles.filter((file) => !call.isAttached?.(file)),
      environment,
      exported,
      sites: environment === 'sandbox' && !isReplaced ? listNamedSites(command) : [],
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
    return { kind: 'deletion', paths };
  }
  const [connector, ...rest] = name.split('__');
  const tool = { kind: 'tool', toolName, isRepeatable: call.isRepeatable === true } as const;
  if (rest.length > 0) return { ...tool, connector, name: rest.join('__') };
  return { ...tool, name, commandLine: call.isCommandLine ? toCommandLine(input) : undefined };
}

function toCommandLine({ command, args, input }: Record<string, unknown>): string | undefined {
  if (typeof command !== 'string' || !Array.isArray(args)) return undefined;
  const words = [command, ...args].map((word) => quoteForBash(String(word)));
  return [...words, ...(typeof input === 'string' ? ['<<<', quoteForBash(input)] : [])].join(' ');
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
