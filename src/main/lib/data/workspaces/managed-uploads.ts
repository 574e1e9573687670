import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { prepared } from '../db/database.ts';
import { accessDenied } from './authorize-path.ts';
import { isManagedChatWorkspacePath } from './private-workspaces.ts';

// A chat's attachments are stored in `<root>/<chat id>/uploads`. The agent can write there, so the directories are
// checked for links before anything is read.

export interface ReadableUploadSource {
  /** The real path of the file. */
  filePath: string;
  /** The real path of the uploads directory. */
  workspaceRoot: string;
}

/** Holds a folder for each file that was downloaded for a message that is not sent yet. */
export const attachedDownloads = path.join('.remote-files', 'attached');

const attachmentDirectoryChanged = 'Managed attachment directory changed';
const imageDirectoryChanged = 'Managed image uploads directory changed';

export function uploadsDirectoryOf(root: string, chatId: string): string {
  return path.join(root, chatId, 'uploads');
}

/** Returns the chat whose uploads contain the path, or null. It does not follow links below the root. */
export function resolveManagedAttachmentSource(
  file: string,
  root: string,
): { chatId: string; uploadsDirectory: string } | null {
  const chatId = findUploadOwner(file, root);
  if (chatId === undefined || !isLiveChat(chatId)) return null;
  return { chatId, uploadsDirectory: uploadsDirectoryOf(root, chatId) };
}

/** Returns the id of the chat, or of the draft of one, in whose uploads directory the path is. */
function findUploadOwner(file: string, root: string): string | undefined {
  if (!path.isAbsolute(file)) return undefined;
  const target = path.resolve(file);
  // Uploads are known by their real paths, but the user's home folder can be a link.
  const base = isPathInside(root, target) ? root : physicalPath(root);
  const [chatId, directory, ...deeper] = path.relative(base, target).split(path.sep);
  return chatId !== '..' && directory === 'uploads' && deeper.length > 0 ? chatId : undefined;
}

/** Returns the folder of a file that was downloaded for a message, or undefined for any other file. */
export function findDownloadFolder(file: string, root: string): string | undefined {
  const folder = path.dirname(path.resolve(file));
  // Downloads are known by their real paths, but the user's home folder can be a link.
  const roots = [root, physicalPath(root)];
  return roots.some((base) => path.dirname(folder) === path.join(base, attachedDownloads))
    ? folder
    : undefined;
}

/**
 * Returns the real path of a file that was downloaded, or uploaded for another chat or draft, or undefined for any other
 * file.
 */
export async function findForeignUpload(
  file: string,
  chatId: string,
  root: string,
): Promise<string | undefined> {
  const download = findDownloadFolder(file, root);
  if (download) return (await resolveReadableUploadSource(file, download)).filePath;
  const owner = findUploadOwner(file, root);
  if (owner === undefined || owner === chatId) return undefined;
  // A task's directory below a date can be called "uploads" too.
  if (!isManagedChatWorkspacePath(path.join(root, owner), root)) return undefined;
  return (await resolveReadableUploadSource(file, uploadsDirectoryOf(root, owner))).filePath;
}

/** Resolves an upload of this chat. Throws `FILE_ACCESS_DENIED` for any other file. */
export async function resolveReadableChatUploadSource(
  file: string,
  chatId: string,
  root: string,
): Promise<ReadableUploadSource> {
  const source = resolveManagedAttachmentSource(file, root);
  if (source?.chatId !== chatId) {
    throw accessDenied('Managed attachment is outside this conversation');
  }
  return resolveReadableUploadSource(file, source.uploadsDirectory);
}

/** Returns the real path of a chat's uploads directory. Throws if it or the chat's directory is a link. */
export async function resolveManagedImageUploadRoot(chatId: string, root: string): Promise<string> {
  // The id becomes a path segment.
  if (!/^[\w-]+$/.test(chatId)) throw accessDenied('Invalid chat id');
  const chatDirectory = await resolveManagedDirectory(path.join(root, chatId));
  return resolveManagedDirectory(path.join(chatDirectory, 'uploads'));
}

async function resolveReadableUploadSource(
  file: string,
  uploadsDirectory: string,
): Promise<ReadableUploadSource> {
  await resolveManagedDirectory(path.dirname(uploadsDirectory), attachmentDirectoryChanged);
  const workspaceRoot = await resolveManagedDirectory(uploadsDirectory, attachmentDirectoryChanged);
  const filePath = await realpath(file);
  if (filePath === workspaceRoot || !isPathInside(workspaceRoot, filePath)) {
    throw accessDenied(attachmentDirectoryChanged);
  }
  return { filePath, workspaceRoot };
}

function isLiveChat(chatId: string): boolean {
  const owner = requireChatIdentityScope().identityKey;
  const chat = prepared(
    'SELECT 1 FROM chats WHERE id = $chatId AND identity_key = $owner AND deleted_at IS NULL',
  ).get({ chatId, owner });
  return chat !== undefined;
}

async function resolveManagedDirectory(
  directory: string,
  failure = imageDirectoryChanged,
): Promise<string> {
  const [stats, target, parent] = await Promise.all([
    lstat(directory),
    realpath(directory),
    realpath(path.dirname(directory)),
  ]);
  if (!stats.isDirectory() || path.dirname(target) !== parent) throw accessDenied(failure);
  return target;
}
