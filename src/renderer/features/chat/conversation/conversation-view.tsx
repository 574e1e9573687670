import { useMutation } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';
import { Composer } from '#renderer/features/composer/composer.tsx';
import { PermissionMenu } from '#renderer/features/composer/permission-menu.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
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
  const composer = useRef<HTMLTextAreaElement>(null);
  const place = useMemo(
    () => ({ chat, subChat, conversation, composer }),
    [chat, subChat, conversation],
  );
  return (
    <ConversationContext value={place}>
      <MessageList messageId={messageId} />
      <Announcer />
      <div className="mx-auto w-full max-w-[49rem] px-6 pt-1 pb-4 max-sm:px-3 max-sm:pb-3">
        <InteractionPanel />
        <QueueList />
        <ConversationComposer />
      </div>
    </ConversationContext>
  );
}

function ConversationComposer() {
  const { chat, subChat, composer } = useConversationPlace();
  const turn = useConversationState(({ turn }) => turn);
  const { agent, chats } = useRpc();
  const send = useSend();
  const stop = useMutation(agent.stopByUser.mutationOptions());
  const subChatId = subChat.id;
  return (
    <Composer
      ref={composer}
      conversation={subChatId}
      defaultMode={subChat.mode}
      placeholder={t(turn ? 'composer.followUp' : 'composer.reply')}
      directory={chat.worktreePath ?? undefined}
      onSend={send}
      onUpload={(upload) => chats.saveUpload.mutate({ subChatId, ...upload })}
      onStop={turn && (() => stop.mutate({ subChatId, turnId: turn.turnId }))}
      startMenus={<PermissionMenu />}
      endMenus={turn ? <FollowUpMenu /> : <ChatModelMenu />}
    />
  );
}
