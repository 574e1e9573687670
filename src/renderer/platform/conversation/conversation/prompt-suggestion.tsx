import { useQuery, useQueryClient } from '@tanstack/react-query';
import { CornerDownRight } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { isEmptyDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { SuggestionView } from '#shared/chat-session/prompt-suggestions.ts';
import { useConversationContext, useConversationState } from './use-conversation.ts';

/** Offers a next message to a local task. It goes for good once the user writes anything. */
export function LocalSuggestion() {
  const { chat, subChat } = useConversationContext();
  const { promptSuggestions } = useRpc();
  const hasInput = useHasInput();
  const [view, setView] = useState<SuggestionView>();
  const scope = { chatId: chat.id, subChatId: subChat.id };
  useSubscription(promptSuggestions.onState, scope, { onData: setView });

  const dismiss = useEffectEvent((observed: SuggestionView) => {
    // The suggestion is already hidden. At worst it returns when the box is emptied.
    promptSuggestions.invalidateInput.mutate(observed).catch(() => {});
  });
  useEffect(() => {
    if (hasInput && view?.canonicalSourceTurnId) dismiss(view);
  }, [hasInput, view]);

  return <Offer text={view?.suggestion?.text} />;
}

/** Offers the next message that the conversation's source suggests. It goes in the same way. */
export function SourceSuggestion() {
  const { source } = useConversationContext();
  const hasInput = useHasInput();
  const answerId = useConversationState(({ rows }) => {
    const last = rows.at(-1);
    const isDone = last?.kind === 'answer-end' && last.message.metadata.taskStatus === 'completed';
    return isDone ? last.message.id : undefined;
  });
  const queries = useQueryClient();
  const queryKey = ['message-suggestion', source.subChatId, answerId];
  const { data: text } = useQuery({
    queryKey,
    queryFn: () => source.suggestion!.get(),
    enabled: answerId !== undefined && !hasInput,
    staleTime: Infinity,
  });
  const dismiss = useEffectEvent(async () => {
    await queries.cancelQueries({ queryKey });
    queries.setQueryData(queryKey, null);
    // At worst it returns when the application starts again.
    await source.suggestion?.dismiss().catch(() => {});
  });
  useEffect(() => {
    if (answerId !== undefined && hasInput) void dismiss();
  }, [answerId, hasInput]);
  return <Offer text={text} />;
}

function useHasInput(): boolean {
  const { draftName } = useConversationContext();
  const [draft] = useDraft(draftName);
  return draft.text !== '' || !isEmptyDraft(draft);
}

function Offer({ text }: { text: string | null | undefined }) {
  const { draftName, composer } = useConversationContext();
  const isWorking = useConversationState(({ turn }) => turn !== undefined);
  const hasInput = useHasInput();
  const [, setDraft] = useDraft(draftName);
  if (!text || hasInput || isWorking) return null;
  return (
    <Button
      kind="quiet"
      icon={CornerDownRight}
      aria-label={t('suggestion.use', { text })}
      className="mb-1 max-w-full animate-appear"
      onClick={() => {
        setDraft((now) => ({ ...now, text, userMessageId: undefined }));
        composer.current?.focus();
      }}
    >
      <span className="truncate">{text}</span>
    </Button>
  );
}
