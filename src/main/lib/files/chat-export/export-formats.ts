import { BACKGROUND_SHELL_COMPLETION_KIND } from '#shared/chat-session/shell-notice.ts';
import { isAssistantMessage, isGuestMessage } from '#shared/messages/foreign-messages.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { formatMessageBodyForExport, showMentions } from './message-body.ts';

interface ExportSection {
  subChatName?: string | null;
  messages: readonly {
    role: string;
    parts: readonly MessagePart[];
    metadata?: MessageMetadata;
  }[];
}

interface MarkdownExportInput {
  chatName: string | null;
  projectName?: string;
  branch?: string | null;
  prUrl?: string | null;
  allMessages: ExportSection[];
}

export function buildTextExport(
  chatName: string | null,
  projectName: string | undefined,
  sections: ExportSection[],
): string {
  const header = [
    titleOf(chatName),
    `exported: ${new Date().toISOString()}`,
    projectName && `project: ${projectName}`,
  ];
  const body = formatSections(
    sections,
    (speaker, parts) => `${speaker}:\n${formatMessageBodyForExport(parts, 'text')}\n`,
  );
  return `${header.filter(Boolean).join('\n')}\n\n---\n\n${body}`;
}

export function buildMarkdownExport({
  chatName,
  projectName,
  branch,
  prUrl,
  allMessages,
}: MarkdownExportInput): string {
  const header = [
    titleOf(chatName),
    `**Exported:** ${new Date().toISOString()}`,
    projectName && `**Project:** ${projectName}`,
    branch && `**Branch:** \`${branch}\``,
    prUrl && `**PR:** [${prUrl}](${prUrl})`,
  ];
  const body = formatSections(
    allMessages,
    (speaker, parts) => `### **${speaker}**\n\n${formatMessageBodyForExport(parts, 'markdown')}`,
  );
  return `${header.filter(Boolean).join('\n\n')}\n\n---\n\n${body}`;
}

function titleOf(chatName: string | null): string {
  return `# ${chatName || 'Untitled Chat'}`;
}

function formatSections(
  sections: ExportSection[],
  formatMessage: (speaker: string, parts: readonly MessagePart[]) => string,
): string {
  return sections
    .flatMap(({ subChatName, messages }) => [
      subChatName ? `## ${subChatName}\n\n` : '',
      ...messages.map(({ role, parts, metadata = {} }) => {
        if (role === 'system') return '';
        return role === 'user'
          ? formatMessage(nameAuthor(metadata), parts.map(showMentions))
          : formatMessage('Assistant', parts);
      }),
    ])
    .join('');
}

/** Names who has written a message that stands in the user's place. */
function nameAuthor(metadata: MessageMetadata): string {
  const { systemNotificationKind: kind, senderName } = metadata;
  if (kind === BACKGROUND_SHELL_COMPLETION_KIND) return 'Background command';
  if (isAssistantMessage(metadata)) return 'Personal assistant';
  if (!isGuestMessage(metadata)) return 'You';
  return typeof senderName === 'string' && senderName !== '' ? senderName : 'Guest';
}
