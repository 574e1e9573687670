import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { useRpc } from '../identity/page-context.ts';

/** Finds the conversation that a preview belongs to. A task's only conversation need not be named. */
export function usePreviewChatSession(
  { chatId = '', subChatId }: { chatId?: string; subChatId?: string },
  isCurrent: () => boolean,
  isAppExecutionChat: (chat: ChatRecord) => boolean = () => false,
) {
  const isActive = chatId !== '' && isCurrent();
  const query = useQuery({ ...useRpc().chats.get.queryOptions({ id: chatId }), enabled: isActive });
  const found = isActive && !query.isError ? query.data : undefined;
  const chat =
    found?.id === chatId && !found.deletedAt && !isAppExecutionChat(found) ? found : undefined;

  // The choice is remembered, so that the preview stays where it is when a second conversation appears.
  const [adopted, setAdopted] = useState<{ chatId: string; subChatId: string }>();
  const knownId = subChatId ?? (adopted?.chatId === chatId ? adopted.subChatId : undefined);
  const only = knownId === undefined && chat?.subChats.length === 1 ? chat.subChats[0] : undefined;
  if (only) setAdopted({ chatId, subChatId: only.id });

  const subChat = chat?.subChats.find(({ id }) => id === knownId);
  const session = chat && subChat && { chatId, subChatId: subChat.id, chat, subChat };
  const pending = isActive && (query.isPending || only !== undefined);
  return { session, pending, failed: isActive && !pending && !session };
}

/** Returns the chat platform that a task comes from, and whether it is bound to a chat there. */
export function readImChatBinding({ chat }: { chat: { chatType?: string; ext?: string | null } }) {
  const extension = chat.chatType === 'im' && chat.ext ? parseJson(chat.ext) : undefined;
  const { channelPlatform, boundToChatId } = isRecord(extension) ? extension : {};
  return {
    channelId: typeof channelPlatform === 'string' ? channelPlatform : undefined,
    bound: typeof boundToChatId === 'string' && boundToChatId !== '',
  };
}
