import path from 'node:path';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { getLocalProject } from '#main/lib/data/projects/project-records.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dialogs } from '#platform/shell/api.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { CodedError } from '#shared/errors.ts';
import { formatMessageBodyForExport } from './message-body.ts';
import type { ExportFormat } from './part-text.ts';

/** Exports a task and all its conversations to a file. Returns null if the user cancels the save dialog. */
export async function exportChat(
  chatId: string,
  dialogs: Pick<Dialogs, 'save'>,
): Promise<string | null> {
  const chat = getChatRecord(chatId);
  if (!chat) throw new CodedError('CHAT_NOT_FOUND');
  const name = `${chat.name?.replaceAll(/[\s/\\:*?"<>|\p{Cc}]+/gu, ' ').trim() || 'Chat'}.md`;
  const file = await dialogs.save(null, { name });
  if (file === null) return null;
  const format = path.extname(file).toLowerCase() === '.txt' ? 'text' : 'markdown';
  await writeFileAtomic(file, buildChatExport(chat, format, new Date()), { mode: 0o644 });
  return file;
}

function buildChatExport(chat: ChatRecord, format: ExportFormat, now: Date): string {
  const isText = format === 'text';
  const field = (name: string, value: string): string =>
    isText ? `${name.toLowerCase()}: ${value}\n` : `**${name}:** ${value}\n\n`;
  const project = chat.localProjectId ? getLocalProject(chat.localProjectId) : undefined;
  const conversations = chat.subChats.toReversed().map(({ id, name }) => {
    const messages = getAllMessagesBySubChat(id).map(({ role, parts }) => {
      const speaker = role === 'user' ? 'You' : 'Assistant';
      const body = formatMessageBodyForExport(parts, format);
      return isText ? `${speaker}:\n${body}\n` : `### **${speaker}**\n\n${body}`;
    });
    const title = chat.subChats.length > 1 && name ? `## ${name}\n\n` : '';
    return title + messages.join('');
  });
  return [
    `# ${chat.name || 'Untitled Chat'}\n${isText ? '' : '\n'}`,
    field('Exported', now.toISOString()),
    project ? field('Project', project.name) : '',
    isText ? '\n---\n\n' : '---\n\n',
    ...conversations,
  ].join('');
}
