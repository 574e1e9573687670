import { useMutation } from '@tanstack/react-query';
import { useCallback, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { Composer } from '#renderer/features/composer/composer.tsx';
import { draftInTask } from '#renderer/features/composer/draft.ts';
import { PermissionMenu } from '#renderer/features/composer/permission-menu.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { FilePreviewDialog } from '../files/file-preview-dialog.tsx';
import { pathInTask } from '../files/task-paths.ts';
import { InteractionPanel } from '../interactions/interaction-panel.tsx';
import { QueueList } from '../queue/queue-list.tsx';
import { FollowUpMenu } from '../queue/follow-up-menu.tsx';
import { useSeenResults } from './use-seen-results.ts';
import { useSend } from '../use-send.ts';
import { Announcer } from './announcer.tsx';
import { ChatModelMenu } from './chat-model-menu.tsx';
import { MessageList } from './message-list.tsx';
import {
  ConversationContext,
  useConversationPlace,
  useConversationState,
  useOpenConversation,
} from './use-conversation.ts';

interface ConversationViewProps {
  chat: ChatRecord;
  subChat: SubChatRecord;
  /** Where the reader wants to be; at the end otherwise. */
  messageId?: string;
}

/** One conversation with all that belongs to it: its messages, what waits, and the place to write. */
export function ConversationView({ chat, subChat, messageId }: ConversationViewProps) {
  const conversation = useOpenConversation(subChat.id);
  useSeenResults(subChat.id);
  const messages = useRef<VirtualListHandle>(null);
  const composer = useRef<HTMLTextAreaElement>(null);
  const [shownFile, setShownFile] = useState<{ path: string; name: string }>();
  const showFile = useCallback(
    (path: string, name = fileNameOf(path)) => setShownFile({ path, name }),
    [],
  );
  const place = useMemo(
    () => ({
      chat,
      subChat,
      conversation,
      draftName: draftInTask(chat.id, subChat.id),
      messages,
      composer,
      showFile,
    }),
    [chat, subChat, conversation, showFile],
  );
  const fileLinks = useMemo(
    () => ({
      shortPath: (path: string) => pathInTask(path, chat),
      show: (path: string) => showFile(path),
    }),
    [chat, showFile],
  );
  return (
    <ConversationContext value={place}>
      <FileLinksContext value={fileLinks}>
        <MessageList messageId={messageId} />
        <Announcer />
        {/* Right below the last step, also where that is far from the end of the window. */}
        <Column className="flex min-h-0 flex-col">
          <InteractionPanel />
        </Column>
        <Column className="mt-auto shrink-0 pt-1 pb-4 max-sm:pb-3">
          <QueueList />
          <ConversationComposer />
        </Column>
        {shownFile && <FilePreviewDialog {...shownFile} onClose={() => setShownFile(undefined)} />}
      </FileLinksContext>
    </ConversationContext>
  );
}

/** As wide as what is read above. If it fails, the rest of the conversation is still there. */
function Column({ className, children }: { className: string; children: ReactNode }) {
  return (
    <div className={classNames('mx-auto w-full max-w-[49rem] px-6 max-sm:px-4.5', className)}>
      <ErrorBoundary>{children}</ErrorBoundary>
    </div>
  );
}

function ConversationComposer() {
  const { chat, subChat, draftName, composer, messages } = useConversationPlace();
  const turn = useConversationState(({ turn }) => turn);
  const isAsking = useConversationState(({ interactions }) => interactions.length > 0);
  const { agent, chats } = useRpc();
  const send = useSend();
  const stop = useMutation(agent.stopByUser.mutationOptions());
  const subChatId = subChat.id;
  const readWhileWriting = (event: KeyboardEvent): void => {
    const direction = ({ PageUp: -1, PageDown: 1 } as const)[event.key];
    // A text of several lines needs the keys itself.
    if (!direction || composer.current?.value.includes('\n')) return;
    event.preventDefault();
    messages.current?.scrollByPage(direction);
  };
  return (
    <Composer
      onKeyDown={readWhileWriting}
      ref={composer}
      conversation={draftName}
      defaultMode={subChat.mode}
      placeholder={t(isAsking ? 'composer.asked' : turn ? 'composer.followUp' : 'composer.reply')}
      directory={chat.worktreePath ?? undefined}
      onSend={send}
      onUpload={(upload) => chats.saveUpload.mutate({ subChatId, ...upload })}
      onStop={turn && (() => stop.mutate({ subChatId, turnId: turn.turnId }))}
      startMenus={<PermissionMenu />}
      endMenus={turn ? <FollowUpMenu /> : <ChatModelMenu />}
    />
  );
}
