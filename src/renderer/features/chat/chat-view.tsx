import { useQuery, useQueryClient } from '@tanstack/react-query';
import { MessageSquareOff } from 'lucide-react';
import { useEffect } from 'react';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { ConversationView } from './conversation/conversation-view.tsx';

/** The first messages give a task its name. */
function useNewTitle(chatId: string): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(
    () =>
      session.onDesktopEvent('onChatTitleUpdated', (event) => {
        const filter = session.rpc.chats.get.queryFilter();
        if (event.chatId === chatId) void queryClient.invalidateQueries(filter);
      }),
    [session, queryClient, chatId],
  );
}

/** A task: its title, and the conversation in which it is worked on. */
export default function ChatView({ view }: { view: MainView<'chat'> }) {
  const { chats } = useRpc();
  const chat = useQuery(chats.get.queryOptions({ id: view.chatId }));
  const { subChats = [] } = chat.data ?? {};
  useNewTitle(view.chatId);
  const subChat = subChats.find(({ id }) => id === view.subChatId) ?? subChats[0];
  return (
    <>
      <MainHeader title={chat.data?.name ?? ''}>
        <Slot name="chat-header" />
      </MainHeader>
      {chat.isError && <ErrorState error={chat.error} onRetry={() => void chat.refetch()} />}
      {chat.isSuccess && (!subChat || chat.data?.deletedAt) && (
        <EmptyState icon={MessageSquareOff} title={t('chat.gone')} text={t('chat.gone.text')} />
      )}
      {chat.data && subChat && !chat.data.deletedAt && (
        <ConversationView
          key={subChat.id}
          chat={chat.data}
          subChat={subChat}
          messageId={view.messageId}
        />
      )}
    </>
  );
}
