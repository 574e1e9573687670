import { useAtomValue } from 'jotai';
import { MessagesSquare } from 'lucide-react';
import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { ConversationView } from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import type { ConversationPieces } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { AudienceMenu, ReplyTarget } from './composer-pieces.tsx';
import { MemberMessage } from './member-message.tsx';
import { AnswerActions } from './message-actions.tsx';
import { QuestionNotices } from './question-notice.tsx';
import { AnswerReactions } from './reactions.tsx';
import { SpaceContext } from './space-context.ts';
import { type OpenSpaceOptions, useOpenSpace } from './use-open-space.ts';

interface SpaceConversationProps extends OpenSpaceOptions {
  /** Shown as long as there are no messages, in place of the usual hint. */
  children?: ReactNode;
}

const pieces: ConversationPieces = {
  Question: MemberMessage,
  AnswerActions,
  AnswerReactions,
  ComposerHeader: ReplyTarget,
  ComposerMenus: AudienceMenu,
};

/** Shows the conversation of a space, and fills its parent. Key it by the space's id. */
export function SpaceConversation({ children, ...options }: SpaceConversationProps) {
  const { messages, place, source, chat, subChat } = useOpenSpace(options);
  useEffect(() => messages.open(), [messages]);
  const isForAgent = useAtomValue(place.isForAssistantAtom);
  const { state, error, outgoing } = useSyncExternalStore(messages.subscribe, messages.getView);
  // Removed messages stay in the list.
  const hasMessages = state?.messages.some(({ visibility }) => visibility === 'active');
  const isEmpty = state && !state.hasMoreBefore && !hasMessages && outgoing.length === 0;
  return (
    <SpaceContext value={place}>
      {state && error !== undefined && (
        <p role="status" className="px-4 pb-2 text-center text-small text-muted">
          {t('spaceChat.reconnecting')}
        </p>
      )}
      <QuestionNotices />
      {isEmpty && (children ?? <NothingYet />)}
      <ConversationView {...{ source, chat, subChat, pieces, isForAgent }} />
    </SpaceContext>
  );
}

function NothingYet() {
  return (
    <EmptyState
      icon={MessagesSquare}
      title={t('spaceChat.empty')}
      text={t('spaceChat.empty.text')}
    />
  );
}
