import { and, desc, eq, inArray, isNotNull, isNull, or, type SQL } from 'drizzle-orm';
import { eventStream } from '#shared/async/event-stream.ts';
import type { ImSidebarRow } from '#shared/im-channels/sidebar-records.ts';
import { onConversationChanged } from '../chats/core/conversation-changes.ts';
import { channelFields, statusFields } from '../chats/core/chat-fields.ts';
import { ChatFields } from '../chats/core/define-chat-field.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { type TaskStateSources, showTaskStates } from './task-states.ts';

type ChatRow = typeof chats.$inferSelect;

/**
 * Lists the conversations of chat platforms and the tasks started from them, most recently used first. The list is
 * complete, because the ordinary tasks leave all of these out.
 */
export function listImChannelSidebar(states: TaskStateSources): ImSidebarRow[] {
  const conversations = readActiveChats(eq(chats.chatType, 'im')).flatMap((chat) => {
    const { channelPlatform, boundToChatId } = new ChatFields(chat.ext).getAll(channelFields);
    return channelPlatform === undefined ? [] : [{ chat, channelPlatform, boundToChatId }];
  });
  const platforms = new Map(
    conversations.map(({ chat, channelPlatform }) => [chat.id, channelPlatform]),
  );
  const started = readActiveChats(
    and(eq(chats.chatType, 'task'), inArray(chats.sourceChatId, [...platforms.keys()])),
  );
  const boundIds = conversations.flatMap(({ boundToChatId }) => boundToChatId ?? []);
  const bound = new Map(
    readActiveChats(inArray(chats.id, boundIds)).map(({ id, name }) => [id, { chatId: id, name }]),
  );
  const rows: ImSidebarRow[] = [
    ...conversations.map(({ chat, channelPlatform, boundToChatId }) => ({
      ...toRow(chat, channelPlatform),
      boundTo: bound.get(boundToChatId ?? '') ?? null,
    })),
    ...started.map((chat) => ({
      ...toRow(chat, platforms.get(chat.sourceChatId!)!),
      sourceChatId: chat.sourceChatId,
    })),
  ];
  showTaskStates(
    rows.map(({ task }) => task),
    states,
  );
  return rows;
}

function readActiveChats(condition: SQL | undefined): ChatRow[] {
  return getDatabase()
    .select()
    .from(chats)
    .where(
      and(chatIdentityCondition(), isNull(chats.archivedAt), isNull(chats.deletedAt), condition),
    )
    .orderBy(desc(chats.lastRoundStartedAt), desc(chats.id))
    .all();
}

function toRow(chat: ChatRow, channelPlatform: string): ImSidebarRow {
  const { id, name, localProjectId, createdAt, lastRoundStartedAt } = chat;
  const status = statusFields.taskStatus.read(chat);
  const hasFailed = status === 'failed' || status === 'interrupted';
  return {
    chatId: id,
    chatName: name,
    channelPlatform,
    sourceChatId: null,
    boundTo: null,
    task: {
      id,
      name,
      localProjectId,
      createdAt,
      activityAt: lastRoundStartedAt,
      state: hasFailed ? 'failed' : 'idle',
      isUnread: false,
    },
  };
}

/** Yields whenever `listImChannelSidebar` may return something else. */
export async function* watchImChannelSidebar(signal?: AbortSignal): AsyncGenerator<void, void> {
  const updatedIds = new Set<string>();
  let hasMoved = false;
  const changes = eventStream<void>(
    (wake) =>
      onConversationChanged(({ chatId, type }) => {
        updatedIds.add(chatId);
        // The row of a deleted chat can no longer be read.
        hasMoved ||= type !== 'updated';
        wake();
      }),
    signal,
  );
  for await (const _change of changes) {
    const hasChanged = hasMoved || hasListedChat([...updatedIds]);
    updatedIds.clear();
    hasMoved = false;
    if (hasChanged) yield;
  }
}

function hasListedChat(chatIds: readonly string[]): boolean {
  const isListed = or(eq(chats.chatType, 'im'), isNotNull(chats.sourceChatId));
  // The row of a conversation also names the task that it is bound to.
  const isBound = and(
    eq(chats.chatType, 'im'),
    inArray(channelFields.boundToChatId.sql(), [...chatIds]),
  );
  const query = getDatabase().select({ id: chats.id }).from(chats);
  return query.where(or(and(inArray(chats.id, chatIds), isListed), isBound)).get() !== undefined;
}
