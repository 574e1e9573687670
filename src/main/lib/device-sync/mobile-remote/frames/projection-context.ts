import { homedir } from 'node:os';
import { redactSecrets } from '#main/lib/security/vault/redact-secrets.ts';
import { escapePattern } from '#main/lib/security/vault/replace-strings.ts';
import {
  getArtifactRelativePath,
  resolveArtifactPath,
  toComparableArtifactPath,
} from '#shared/artifacts/artifact-paths.ts';
import type { RequestId } from '#shared/embedded-apps/json-rpc.ts';

/** What the frames of a session are made with. */
export interface ProjectionContext {
  sessionId: string;
  subChatId: string;
  redact: {
    workspaceRoot: string;
    /** Names the workspace in the URIs of its files. */
    workspaceId: string;
    /** Removes secrets and the places of folders from a text. */
    clean: (text: string) => string;
  };
  /** Returns undefined for a path outside the workspace. */
  toWorkspaceRelative: (path: string) => string | undefined;
  /** The id of the phone's request that has started the turn, if a phone has. */
  promptRequestId?: RequestId;
  promptUserMessageId?: string;
}

interface Directories {
  workspaceRoot: string;
  homeDirectory?: string;
  /** Holds the agent's memory. */
  memoryDirectory: string;
}

type ContextOptions = Directories & { workspaceId: string } & Pick<
    ProjectionContext,
    'sessionId' | 'subChatId' | 'promptRequestId' | 'promptUserMessageId'
  >;

export function createProjectionContext({
  workspaceRoot,
  workspaceId,
  homeDirectory = homedir(),
  memoryDirectory,
  ...context
}: ContextOptions): ProjectionContext {
  const hidePaths = createPathReplacer({ workspaceRoot, homeDirectory, memoryDirectory });
  return {
    ...context,
    redact: { workspaceRoot, workspaceId, clean: (text) => hidePaths(redactSecrets(text)) },
    toWorkspaceRelative(path) {
      const file = resolveArtifactPath(workspaceRoot, path);
      const isFolderItself =
        toComparableArtifactPath(file) === toComparableArtifactPath(workspaceRoot);
      if (workspaceRoot === '' || isFolderItself) return undefined;
      return getArtifactRelativePath(file, workspaceRoot) ?? undefined;
    },
  };
}

/** Returns the text of a message, a command or a result as another device may see it. */
export function cleanMessageBody(text: string, { redact }: ProjectionContext): string {
  return redact.clean(text);
}

/** Returns the name of a task or project as another device may see it. */
export function cleanName(name: string): string {
  const folders = { workspaceRoot: '', homeDirectory: homedir(), memoryDirectory: '' };
  return createPathReplacer(folders)(redactSecrets(name));
}

/** Paths may stand in JSON, where backslashes are doubled, and in URIs. */
const separator = String.raw`(?:[\\/]{1,4}|%2F|%5C)`;

/**
 * Writes paths relative to the workspace or, failing that, to the home directory. The agent's memory files keep only
 * their names, by which they are known.
 */
function createPathReplacer({
  workspaceRoot,
  homeDirectory,
  memoryDirectory,
}: Required<Directories>): (text: string) => string {
  const replacements = [
    { pattern: directoryPattern(workspaceRoot, String.raw`(?![\p{L}\p{N}_-])`), name: '.' },
    { pattern: directoryPattern(memoryDirectory, separator), name: '' },
    { pattern: directoryPattern(homeDirectory, String.raw`(?![\p{L}\p{N}_])`), name: '~' },
  ];
  return (text) =>
    replacements.reduce(
      (result, { pattern, name }) => (pattern ? result.replaceAll(pattern, name) : result),
      text,
    );
}

function directoryPattern(directory: string, end: string): RegExp | undefined {
  const names = directory.split(/[\\/]+/).filter(Boolean);
  if (names.length === 0) return undefined;
  const path = names
    .map((name) => `(?:${escapePattern(name)}|${escapePattern(encodeURIComponent(name))})`)
    .join(separator);
  const start = /^[\\/]/.test(directory) ? separator : '';
  // A single name, such as "/root", is also the end of other paths.
  const before = names.length === 1 ? String.raw`(?<![\p{L}\p{N}_.-])` : '';
  return new RegExp(before + start + path + end, 'giu');
}
