import { prepared } from '#main/lib/data/db/database.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** A tool call whose result a view shows. */
export interface McpAppPresentationFact {
  chatId: string;
  /** The application that owns the conversation. */
  boundAppId?: string;
  /** True while the turn that made the call is running. */
  live: boolean;
  part: MessagePart & { toolCallId: string };
}

interface PresentationSources {
  /** Returns the answer that is streaming in the conversation, if there is one. */
  getLiveAnswer: (
    subChatId: string,
  ) => { assistantMessageId: string; parts: readonly MessagePart[] } | null;
  getBoundAppId?: (subChatId: string) => string | undefined;
}

/** Finds a tool call in the running turn or in the stored messages. */
export function readMcpAppPresentationFact(
  subChatId: string,
  toolCallId: string,
  assistantMessageId: string | undefined,
  { getLiveAnswer, getBoundAppId }: PresentationSources,
): McpAppPresentationFact | null {
  if (!checkSubChatIdentityAccess(subChatId)) return null;
  const chat = getSubChatRecord(subChatId)?.chat;
  if (!chat || chat.deletedAt) return null;
  const isCall = (part: MessagePart): part is McpAppPresentationFact['part'] =>
    'toolCallId' in part && part.toolCallId === toolCallId;

  const answer = getLiveAnswer(subChatId);
  const isWanted =
    (assistantMessageId ?? answer?.assistantMessageId) === answer?.assistantMessageId;
  const livePart = isWanted ? answer?.parts.find(isCall) : undefined;
  const stored = (): StoredMessage | undefined =>
    assistantMessageId === undefined
      ? findMessageOfToolCall(subChatId, toolCallId)
      : getMessageById(subChatId, assistantMessageId);
  const part = livePart ?? stored()?.parts.find(isCall);
  const type: string = part?.type ?? '';
  if (!part || !(type.startsWith('tool-') || type === 'mcp-app-presentation')) return null;
  const boundAppId = getBoundAppId?.(subChatId);
  return {
    chatId: chat.id,
    ...(boundAppId !== undefined && { boundAppId }),
    live: livePart !== undefined,
    part,
  };
}

/** Returns the newest stored message of a conversation that holds a tool call. */
export function findMessageOfToolCall(
  subChatId: string,
  toolCallId: string,
): StoredMessage | undefined {
  // Only the messages that mention the call are parsed.
  const candidates = prepared<{ messageId: string }>(
    `SELECT message_id AS messageId FROM messages
     WHERE sub_chat_id = $subChatId AND instr(${partsSql}, $toolCallId) > 0 ORDER BY sequence DESC`,
  ).all({ subChatId, toolCallId: JSON.stringify(toolCallId) });
  for (const { messageId } of candidates) {
    const message = getMessageById(subChatId, messageId);
    const holdsCall = message?.parts.some(
      (part) => 'toolCallId' in part && part.toolCallId === toolCallId,
    );
    if (holdsCall) return message;
  }
  return undefined;
}
