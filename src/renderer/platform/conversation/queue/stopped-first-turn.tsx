import { useMutation, useQuery } from '@tanstack/react-query';
import { isEmptyDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';

/** Offers a task's first message again if it was stopped before it was sent. */
export function StoppedFirstTurn() {
  const isEmpty = useConversationState(
    ({ phase, rows, turn }) => phase === 'open' && rows.length === 0 && !turn,
  );
  const queueVersion = useConversationState(({ queue }) => queue?.queueVersion);
  // The key reloads the message whenever the queue has changed.
  return isEmpty && <StoppedMessage key={queueVersion} />;
}

function StoppedMessage() {
  const { chat, subChat, draftName, composer } = useConversationContext();
  const { chats } = useRpc();
  const [draft, setDraft] = useDraft(draftName);
  const place = { chatId: chat.id, subChatId: subChat.id };
  const stopped = useQuery({
    ...chats.getStoppedFirstTurn.queryOptions(place),
    gcTime: 0,
    refetchOnMount: 'always',
  });
  const acknowledge = useMutation({
    ...chats.acknowledgeStoppedFirstTurn.mutationOptions(),
    onSettled: () => stopped.refetch(),
  });
  if (!stopped.data) return null;
  const { item, isBlocked } = stopped.data;
  const message = draftOfMessage(
    item.userMessageParts ?? [{ type: 'text', text: item.prompt, literal: true }],
  );
  const dismiss = () =>
    acknowledge.mutate({ ...place, inputId: item.id, expectedVersion: item.version });
  const edit = (): void => {
    setDraft((now) => ({
      ...now,
      ...message,
      outgoing: now.outgoing,
      userMessageId: undefined,
    }));
    composer.current?.focus();
    dismiss();
  };
  return (
    <section
      aria-label={t('queue.stopped')}
      className="mx-3 flex items-center gap-2 rounded-t-card border border-b-0 border-line bg-sunken px-3.5 py-1.5"
    >
      <div className="min-w-0 flex-1">
        <h2 className="text-small text-muted">{t('queue.stopped')}</h2>
        <p className="line-clamp-3 break-words select-text">{message.text}</p>
      </div>
      {!isBlocked && (
        <Button size="small" disabled={!isEmptyDraft(draft)} onClick={edit}>
          {t('queue.stopped.edit')}
        </Button>
      )}
      <Button size="small" isBusy={acknowledge.isPending} onClick={dismiss}>
        {t('queue.stopped.discard')}
      </Button>
    </section>
  );
}
