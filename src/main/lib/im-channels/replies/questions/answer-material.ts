import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  InboundAttachmentError,
  readInboundAttachment,
} from '../../framework/inbound/attachments.ts';
import { renderQuotes } from '../../framework/plugins/inbound-envelope.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import type { GivenAnswer } from './asked-conversation.ts';

export interface AnswerMaterialDeps {
  /** Returns the chat of a conversation with the agent, while a turn runs in it. */
  getChatId: (subChatId: string) => string | undefined;
  uploads: Pick<ChatWorkspaces, 'copyToUploads'>;
  /** Tells whoever has answered that a file could not be used. */
  explain: (text: string) => void;
  log: CategoryLogger;
}

/** Returns whether the answer brings files or texts that the question did not have. */
export function hasMaterial({ message }: GivenAnswer, question: string): boolean {
  const count = message?.content.media?.length ?? 0;
  return count > 0 || (message !== undefined && listNewQuotes(message, question).length > 0);
}

/**
 * Returns what came with an answer besides the sender's own words, for the agent: the quoted and forwarded texts, and the
 * paths of the files, which are stored as those of any message. A quotation of `question` itself says nothing new.
 */
export async function readAnswerMaterial(
  { message }: GivenAnswer,
  { subChatId, question }: { subChatId: string; question: string },
  { getChatId, uploads, explain, log }: AnswerMaterialDeps,
): Promise<string> {
  if (!message) return '';
  const quotes = listNewQuotes(message, question);
  const chatId = getChatId(subChatId);
  const files: string[] = [];
  const missing: string[] = [];
  for (const media of message.content.media ?? []) {
    if (chatId === undefined) break;
    try {
      const { name, source } = await readInboundAttachment(media, log);
      files.push(await uploads.copyToUploads(chatId, { name, source }));
    } catch (error) {
      const isKnown = error instanceof InboundAttachmentError;
      explain(isKnown ? error.message : t('channels.inbound.fileUnavailable'));
      missing.push(media.fileName ?? path.basename(media.path));
    }
  }
  const list = files.length > 0 ? `Attached files:\n${files.join('\n')}` : '';
  const gaps = missing.length > 0 ? `Files that could not be read: ${missing.join(', ')}` : '';
  return [renderQuotes({ quotes }), list, gaps].filter(Boolean).join('\n\n');
}

function listNewQuotes({ quotes = [] }: InboundMessage, question: string): string[] {
  return quotes.filter((quote) => question === '' || !quote.includes(question));
}
