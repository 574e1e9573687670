import { disposeAll } from '#shared/async/disposable.ts';
import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { MessageSquareOff } from 'lucide-react';
import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { TaskHeader } from '#renderer/platform/tasks/task-header.tsx';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  ConversationView,
  type ConversationViewProps,
} from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import { useLocalSource } from '#renderer/platform/conversation/conversation/local-source.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { PanelLayout, PanelToggle } from '#renderer/platform/tasks/panel-layout.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { TaskFolderButton } from './task-folder-button.tsx';

/** Reloads the task when its title has been generated, or when a chat app has opened a new conversation in it. */
function useNewDetails(chatId: string): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const reload = (event: { chatId: string }): void => {
      const filter = session.rpc.chats.get.queryFilter();
      if (event.chatId === chatId) void queryClient.invalidateQueries(filter);
    };
    const ends = [
      session.onDesktopEvent('onChatTitleUpdated', reload),
      session.onDesktopEvent('onImSessionCreated', reload),
    ];
    return () => disposeAll(ends);
  }, [session, queryClient, chatId]);
}

/** Reloads the task when it is archived, deleted or restored elsewhere, for example in another window. */
function useReloadWhenMoved(chatId: string, reload: () => void): void {
  const { subscribe, getContent } = useSidebarStore();
  const isListed = useSyncExternalStore(subscribe, () => getContent()?.tasks.has(chatId));
  const reloadInEffect = useEffectEvent(reload);
  useEffect(() => reloadInEffect(), [isListed]);
}

/** Leaves for the new-task page when the address points to a task of another identity. */
function useRedirectOnOwnerMismatch(error: unknown): void {
  const isForeign = readFailureCode(error) === 'IDENTITY_OWNER_MISMATCH';
  useEffect(() => {
    if (isForeign) mainNavigation.navigate({ type: 'new-chat' }, { replace: true });
  }, [isForeign]);
}

/** Shows a conversation that the main process runs. */
function LocalConversation(props: Omit<ConversationViewProps, 'source'>) {
  const source = useLocalSource({ chatId: props.chat.id, subChatId: props.subChat.id });
  return <ConversationView {...props} source={source} />;
}

/** Shows a task's header and its conversation. */
export default function ChatView({ view }: { view: MainView<'chat'> }) {
  const { chats } = useRpc();
  const { data: chat, ...query } = useQuery({
    ...chats.get.queryOptions({ id: view.chatId }),
    // The previous task stays visible, but inert, until the next one has loaded.
    placeholderData: keepPreviousData,
  });
  useNewDetails(view.chatId);
  useReloadWhenMoved(view.chatId, () => void query.refetch({ cancelRefetch: false }));
  useRedirectOnOwnerMismatch(query.error);
  if (query.isPending) return <MainHeader />;
  if (query.isLoadingError) {
    return (
      <>
        <MainHeader />
        <ErrorState error={query.error} onRetry={() => void query.refetch()} />
      </>
    );
  }
  const subChats = chat?.subChats ?? [];
  const subChat = subChats.find(({ id }) => id === view.subChatId) ?? subChats[0];
  if (!chat || !subChat || chat.deletedAt) {
    return (
      <>
        <MainHeader />
        <EmptyState icon={MessageSquareOff} title={t('chat.gone')} text={t('chat.gone.text')} />
      </>
    );
  }
  return (
    <div key={chat.id} inert={query.isPlaceholderData} className="flex min-h-0 flex-1 flex-col">
      <PanelLayout chat={chat} subChatId={subChat.id}>
        <ErrorBoundary subject={chat} fallback={() => <MainHeader title={chat.name} />}>
          <TaskHeader chat={chat}>
            <TaskFolderButton chat={chat} subChatId={subChat.id} />
            <PanelToggle chatId={chat.id} />
          </TaskHeader>
        </ErrorBoundary>
        <LocalConversation
          key={subChat.id}
          chat={chat}
          subChat={subChat}
          messageId={view.messageId}
          match={view.match}
        />
      </PanelLayout>
    </div>
  );
}
