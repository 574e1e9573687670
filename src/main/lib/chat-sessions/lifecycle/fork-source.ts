import { eq } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { setRoute } from '#main/lib/agent-engines/session-routes/route-records.ts';
import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { SubChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { type ForkLineage, forkLineage } from '#main/lib/data/chats/fork-lineage.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import { readModelExecutionRouteV2 } from '#shared/models/session-route.ts';

export interface ForkSource {
  chat: typeof chats.$inferSelect;
  subChat: Pick<typeof subChats.$inferSelect, 'sessionId' | 'mode' | 'modelLevel' | 'ext'>;
  /** The answer from which the fork continues. */
  message: StoredMessage;
}

/** Returns undefined unless the target is a completed answer of a task that is not in the trash. */
export function findForkSource({
  chatId,
  subChatId,
  messageId,
}: ForkTarget): ForkSource | undefined {
  if (!checkSubChatIdentityAccess(subChatId, getChatIdentityScope(), chatId)) return undefined;
  const { id, sessionId, mode, modelLevel, ext } = subChats;
  const row = getDatabase()
    .select({ chat: chats, subChat: { sessionId, mode, modelLevel, ext } })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(eq(id, subChatId))
    .get();
  const message = getMessageById(subChatId, messageId);
  const { status, taskStatus } = message?.metadata ?? {};
  const isFinished = status === 'completed' || taskStatus === 'completed';
  if (!row || row.chat.deletedAt || message?.role !== 'assistant' || !isFinished) return undefined;
  return { ...row, message };
}

export function continueLineage({ chat }: ForkSource, target: ForkTarget): ForkLineage {
  const before = forkLineage.read(chat);
  return {
    depth: (before?.depth ?? 0) + 1,
    rootChatId: before?.rootChatId ?? chat.id,
    sourceChatId: chat.id,
    sourceChatName: chat.name,
    sourceSubChatId: target.subChatId,
    sourceMessageId: target.messageId,
  };
}

/** Copies the route for a fork, because only the engine that wrote a transcript can resume it. */
export function copyRoute({ modelLevel, ext }: Pick<ForkSource['subChat'], 'modelLevel' | 'ext'>): {
  modelLevel: string | null;
  ext?: string;
} {
  const stored = new SubChatFields(ext).getAll(modelFields);
  const route = readModelExecutionRouteV2(
    stored.pendingModelExecutionRouteV2 ?? stored.modelExecutionRouteV2,
  );
  if (!route) return { modelLevel };
  const copy = setRoute(new SubChatFields(), route, stored.modelThinking);
  return { modelLevel, ext: JSON.stringify(copy) };
}
