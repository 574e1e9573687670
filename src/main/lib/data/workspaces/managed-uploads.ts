import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { prepared } from '../db/database.ts';
import { accessDenied } from './authorize-path.ts';

// What the user gave to a chat lies in "uploads" of the directory that has the chat's id as its name. An agent
// works beside it, so what stands there is looked at again before anything is read.

export function uploadsDirectoryOf(root: string, chatId: string): string {
  return path.join(root, chatId, 'uploads');
}

/** The chat that has the file among its uploads, or null. It says nothing about what links lead to. */
export function resolveManagedAttachmentSource(
  file: string,
  root: string,
): { chatId: string; uploadsDirectory: string } | null {
  if (!path.isAbsolute(file)) return null;
  const [chatId = '', ...deeper] = path.relative(root, path.resolve(file)).split(path.sep);
  const isUpload = deeper.length > 1 && deeper[0] === 'uploads';
  if (!isUpload || chatId === '..' || !isLiveChat(chatId)) return null;
  return { chatId, uploadsDirectory: uploadsDirectoryOf(root, chatId) };
}

/** The real path of an upload of this chat. Fails with "FILE_ACCESS_DENIED" for anything else. */
export async function resolveReadableChatUploadSource(
  file: string,
  chatId: string,
  root: string,
): Promise<string> {
  if (resolveManagedAttachmentSource(file, root)?.chatId !== chatId) {
    throw accessDenied('Managed attachment is outside this conversation');
  }
  const uploads = await resolveManagedImageUploadRoot(chatId, root);
  const target = await realpath(file);
  if (target === uploads || !isPathInside(uploads, target)) {
    throw accessDenied('Managed attachment directory changed');
  }
  return target;
}

/** The real place of a chat's uploads. Fails when there is a link on the way to it. */
export async function resolveManagedImageUploadRoot(chatId: string, root: string): Promise<string> {
  const chatDirectory = await resolveManagedDirectory(path.join(root, chatId));
  return resolveManagedDirectory(path.join(chatDirectory, 'uploads'));
}

function isLiveChat(chatId: string): boolean {
  const owner = requireChatIdentityScope().identityKey;
  const chat = prepared(
    'SELECT 1 FROM chats WHERE id = $chatId AND identity_key = $owner AND deleted_at IS NULL',
  ).get({ chatId, owner });
  return chat !== undefined;
}

async function resolveManagedDirectory(directory: string): Promise<string> {
  const [facts, target, parent] = await Promise.all([
    lstat(directory),
    realpath(directory),
    realpath(path.dirname(directory)),
  ]);
  if (!facts.isDirectory() || path.dirname(target) !== parent) {
    throw accessDenied('Managed image uploads directory changed');
  }
  return target;
}
