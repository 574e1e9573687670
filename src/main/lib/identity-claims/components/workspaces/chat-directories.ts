import path from 'node:path';
import {
  isManagedChatWorkspacePath,
  resolveChatPrivateWorkspaces,
} from '#main/lib/data/workspaces/private-workspaces.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { physicalPath } from '#main/lib/system/claim-files/path-key.ts';

interface SourceChat {
  id: string;
  worktreePath: string | null;
  outputDirectory: string | null;
}

/** Returns whether a name may be that of a chat's directory. */
export function isClaimDirectoryId(name: string | undefined): name is string {
  return name !== undefined && /^\w[\w.-]{0,127}$/.test(name);
}

/** Returns the directory that holds the workspaces of all accounts. */
export function sharedWorkspaces(sdkRoot: string): string {
  return path.join(sdkRoot, 'workspace');
}

/** Lists the directories below the shared workspaces that the application made for a chat, with "/" in their names. */
export function listChatDirectoryIds(sdkRoot: string, chat: SourceChat): readonly string[] {
  if (!path.isAbsolute(sdkRoot) || !isClaimDirectoryId(chat.id)) {
    throw new IdentityClaimError('CLAIM_CHAT_DIRECTORY_INVALID');
  }
  const root = physicalPath(sharedWorkspaces(sdkRoot));
  const toPhysical = (directory: string | null): string | null =>
    directory !== null && path.isAbsolute(directory) ? physicalPath(directory) : null;
  const { worktreePath, outputDirectory } = chat;
  const directories = resolveChatPrivateWorkspaces(
    {
      id: chat.id,
      worktreePath: toPhysical(worktreePath),
      outputDirectory: toPhysical(outputDirectory),
    },
    root,
  );
  return Object.freeze(directories.map((directory) => toName(root, directory)));
}

/** Returns the name of the managed directory that holds the path, or undefined for a folder of the user's own. */
export function findManagedDirectory(sdkRoot: string, file: string): string | undefined {
  if (!path.isAbsolute(file)) return undefined;
  const root = physicalPath(sharedWorkspaces(sdkRoot));
  const segments = toName(root, physicalPath(file)).split('/');
  const candidates = [segments.slice(0, 1), segments.slice(0, 2)].map((part) => part.join('/'));
  return candidates.find((name) => isManagedChatWorkspacePath(path.join(root, name), root));
}

function toName(root: string, directory: string): string {
  return path.relative(root, directory).split(path.sep).join('/');
}
