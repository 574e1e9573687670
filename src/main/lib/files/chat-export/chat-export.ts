import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dialogs } from '#platform/shell/api.ts';
import { cutText } from '#shared/cut-text.ts';
import { CodedError } from '#shared/errors.ts';
import type { ChatExportRequest } from '#shared/files/file-actions.ts';
import { buildMarkdownExport, buildTextExport } from './export-formats.ts';
import { getChatExportMetadata, readConversation } from './export-records.ts';

/**
 * Exports a task, or one of its conversations, to a file that the user names. A name ending in ".txt" selects
 * plain text. Returns null if the user cancels.
 */
export async function exportChat(
  { extension = 'md', ...request }: ChatExportRequest & { extension?: 'md' | 'txt' },
  dialogs: Pick<Dialogs, 'save'>,
): Promise<string | null> {
  const metadata = getChatExportMetadata(request);
  if (!metadata || metadata.subChatMissing) throw new CodedError('CHAT_NOT_FOUND');
  const { chat, project, subChats } = metadata;
  const stem = chat.name?.replaceAll(/[\s/\\:*?"<>|\p{Cc}]+/gu, ' ').trim() || 'Chat';
  // File systems take 255 bytes, and a Chinese character has three.
  const file = await dialogs.save(null, { name: `${cutText(stem, 80)}.${extension}` });
  if (file === null) return null;
  // The user may have signed out while the dialog was open.
  requireChatIdentityScope();
  const allMessages = subChats.map(({ id, name }) => ({
    subChatName: subChats.length > 1 ? name : undefined,
    messages: readConversation(id),
  }));
  const { name: chatName, branch, prUrl } = chat;
  const text =
    path.extname(file).toLowerCase() === '.txt'
      ? buildTextExport(chatName, project?.name, allMessages)
      : buildMarkdownExport({ chatName, projectName: project?.name, branch, prUrl, allMessages });
  await writeFileAtomic(file, text, { mode: 0o644 });
  return file;
}
