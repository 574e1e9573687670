import { MessageSquareOff } from 'lucide-react';
import { useEffect } from 'react';
import { TaskHeader } from '#renderer/platform/tasks/task-header.tsx';
import { useTask } from '#renderer/platform/tasks/use-task.ts';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { LocalConversationView } from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { PanelLayout, PanelToggle } from '#renderer/platform/tasks/panel-layout.tsx';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { TaskFolderButton } from './task-folder-button.tsx';

/** Leaves for the new-task page when the address points to a task of another identity. */
function useRedirectOnOwnerMismatch(view: MainView, error: unknown): void {
  const isForeign = readFailureCode(error) === 'IDENTITY_OWNER_MISMATCH';
  useEffect(() => {
    if (isForeign) mainNavigation.leave(view);
  }, [isForeign, view]);
}

/** Shows a task's header and its conversation. */
export default function ChatView({ view }: { view: MainView<'chat'> }) {
  const { data: chat, ...query } = useTask(view.chatId);
  useRedirectOnOwnerMismatch(view, query.error);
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
        {chat.hasReplay && view.messageId === undefined ? (
          <Slot name="task-replay" chat={chat} subChat={subChat} />
        ) : (
          <LocalConversationView
            key={subChat.id}
            chat={chat}
            subChat={subChat}
            messageId={view.messageId}
            match={view.match}
          />
        )}
      </PanelLayout>
    </div>
  );
}
