import { useMutation } from '@tanstack/react-query';
import { useSetAtom } from 'jotai';
import { Ellipsis, Pencil, Reply, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ShownMessage } from '#renderer/platform/conversation/conversation/shown-message.ts';
import { useConversationContext } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { ReactionMenu } from './reactions.tsx';
import { useSpaceContext, useSpaceMessage, useSpaceMessages } from './space-context.ts';
import { useChangeMessage } from './use-message-commands.ts';

interface MessageActionsProps {
  message: ConversationMessage;
  canRemove: boolean;
  /** Absent if the message can no longer be corrected. */
  onEdit?: () => void;
  children?: ReactNode;
}

/** The buttons below a member's message, which appear when the user points at it. */
export function MessageActions({ message, canRemove, onEdit, children }: MessageActionsProps) {
  const change = useChangeMessage(message);
  const remove = async (): Promise<void> => {
    const isWanted = await confirm({
      title: t('spaceChat.remove.title'),
      text: t('spaceChat.remove.text'),
      action: t('spaceChat.remove'),
      isDangerous: true,
    });
    if (isWanted) change.mutate({ kind: 'remove' });
  };
  return (
    <div className="flex items-center gap-0.5 opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100 has-aria-expanded:opacity-100">
      {children}
      {message.text && <CopyButton text={() => message.text} />}
      <ReplyButton messageId={message.messageId} />
      <ReactionMenu message={message} />
      {canRemove && (
        <Menu
          align="end"
          entries={[
            ...(onEdit ? [{ icon: Pencil, label: t('queue.edit'), onSelect: onEdit }] : []),
            {
              icon: Trash2,
              label: t('spaceChat.remove'),
              isDangerous: true,
              onSelect: () => void remove(),
            },
          ]}
        >
          <IconButton icon={Ellipsis} label={t('spaceChat.more')} size="small" />
        </Menu>
      )}
    </div>
  );
}

/** The buttons below an answer of the assistant, in addition to the usual ones. */
export function AnswerActions({ message: { id } }: { message: ShownMessage }) {
  const message = useSpaceMessage(id);
  if (!message) return null;
  return (
    <>
      {message.outcome === 'failed' && <RepeatButton answerId={id} />}
      <ReplyButton messageId={id} />
      <ReactionMenu message={message} />
    </>
  );
}

/** Asks the assistant again after it has failed to answer the user's latest message. */
function RepeatButton({ answerId }: { answerId: string }) {
  const { scope, repeat } = useSpaceContext();
  const question = useSpaceMessages(({ state, outgoing }) => {
    const shown = state?.messages.filter(({ visibility }) => visibility === 'active') ?? [];
    if (outgoing.length > 0 || shown.at(-1)?.messageId !== answerId) return undefined;
    const latest = shown.findLast(({ sender }) => sender.kind === 'member');
    return latest?.sender.id === scope.userId ? latest : undefined;
  });
  const again = useMutation({ mutationFn: repeat });
  if (!question) return null;
  return (
    <Button
      kind="quiet"
      size="small"
      isBusy={again.isPending}
      onClick={() => again.mutate(question)}
    >
      {t('common.retry')}
    </Button>
  );
}

function ReplyButton({ messageId }: { messageId: string }) {
  const setReplyTo = useSetAtom(useSpaceContext().replyToAtom);
  const { composer } = useConversationContext();
  const reply = (): void => {
    setReplyTo(messageId);
    composer.current?.focus();
  };
  return <IconButton icon={Reply} label={t('spaceChat.reply')} size="small" onClick={reply} />;
}
