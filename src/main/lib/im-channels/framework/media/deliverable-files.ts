import { existsSync, openAsBlob } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatWorkspacePath, pathManager } from '#main/lib/data/paths/path-manager.ts';
import {
  authorizeExistingPath,
  isSensitivePath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import {
  findChatIdOfSubChat,
  readChatDirectories,
} from '#main/lib/data/workspaces/chat-directories.ts';
import { assertUnmoved, readJudgedFile, withPinnedPath } from '#platform/system/judged-path.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { CodedError } from '#shared/errors.ts';
import { channelMediaDirectory } from './channel-media.ts';

interface Conversation {
  /** The conversation whose turn sends the file. Without it, only files of the channel may be sent. */
  subChatId: string | undefined;
  channelId: string;
}

/**
 * Returns the real path of a file that may leave the computer for a conversation: one in the task's folder, in its
 * output folder, or among the files that the channel received. A relative path starts from one of these folders.
 * Whoever writes to the bot can make the agent name any path, so every upload is checked here. Throws
 * `CHANNEL_FILE_NOT_DELIVERABLE` for any other file.
 */
export async function assertDeliverableFile(
  file: string,
  conversation: Conversation,
  directories = getIdentityDirectories(),
): Promise<string> {
  try {
    const roots = await listRoots(conversation, directories);
    const candidates = path.isAbsolute(file) ? [file] : roots.map((root) => path.join(root, file));
    const existing = candidates.find((candidate) => existsSync(candidate)) ?? file;
    const target = await authorizeExistingPath(existing, roots);
    if (!isSensitivePath(target) && (await stat(target)).isFile()) return target;
  } catch (cause) {
    throw new CodedError('CHANNEL_FILE_NOT_DELIVERABLE', { cause });
  }
  throw new CodedError('CHANNEL_FILE_NOT_DELIVERABLE');
}

/** Reads a file by the path that `assertDeliverableFile` has returned. Throws if a link has been put into it since. */
export async function readDeliverableFile(file: string): Promise<Buffer<ArrayBuffer>> {
  return readJudgedFile(await assertUnmoved(file));
}

/** Like `readDeliverableFile`, for a large file, whose content can be read until `send` ends. */
export async function withDeliverableFile<Result>(
  file: string,
  send: (content: Blob) => Promise<Result>,
  type?: string,
): Promise<Result> {
  return withPinnedPath(await assertUnmoved(file), async (pinned) =>
    send(await openAsBlob(pinned, { type })),
  );
}

function getIdentityDirectories(): Record<'channels' | 'tasks', string> {
  const { identityKey } = requireChatIdentityScope();
  return { channels: pathManager.getChannelAuthRoot(identityKey), tasks: getChatWorkspacePath() };
}

async function listRoots(
  { subChatId, channelId }: Conversation,
  { channels, tasks }: ReturnType<typeof getIdentityDirectories>,
): Promise<string[]> {
  const media = channelMediaDirectory(channels, channelId);
  const chatId = subChatId && findChatIdOfSubChat(subChatId);
  if (!chatId) return [media];
  const { worktreePath, outputDirectory } = readChatDirectories(chatId) ?? {};
  // The agent could have replaced the task's own folder by a link to another one.
  const own = await resolveInside(tasks, chatId).catch(() => undefined);
  return [worktreePath, outputDirectory, own, media].filter((root) => typeof root === 'string');
}
