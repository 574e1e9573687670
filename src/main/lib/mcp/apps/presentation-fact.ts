import { prepared } from '#main/lib/data/db/database.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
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
  const part = livePart ?? findStoredPart(subChatId, toolCallId, assistantMessageId, isCall);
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

function findStoredPart(
  subChatId: string,
  toolCallId: string,
  messageId: string | undefined,
  isCall: (part: MessagePart) => part is McpAppPresentationFact['part'],
): McpAppPresentationFact['part'] | undefined {
  // Only the messages that mention the call are parsed.
  const messageIds =
    messageId === undefined
      ? prepared<{ messageId: string }>(
          `SELECT message_id AS messageId FROM messages
           WHERE sub_chat_id = $subChatId AND instr(${partsSql}, $toolCallId) > 0
           ORDER BY sequence DESC`,
        )
          .all({ subChatId, toolCallId: JSON.stringify(toolCallId) })
          .map((row) => row.messageId)
      : [messageId];
  for (const id of messageIds) {
    const part = getMessageById(subChatId, id)?.parts.find(isCall);
    if (part) return part;
  }
  return undefined;
}
