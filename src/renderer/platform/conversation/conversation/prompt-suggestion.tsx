import { CornerDownRight } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { isEmptyDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { SuggestionView } from '#shared/chat-session/prompt-suggestions.ts';
import { useConversationContext, useConversationState } from './use-conversation.ts';

/** Offers a next message above the composer. It goes for good once the user writes anything. */
export function PromptSuggestion() {
  const { chat, subChat, draftName, composer } = useConversationContext();
  const { promptSuggestions } = useRpc();
  const isWorking = useConversationState(({ turn }) => turn !== undefined);
  const [draft, setDraft] = useDraft(draftName);
  const [view, setView] = useState<SuggestionView>();
  const scope = { chatId: chat.id, subChatId: subChat.id };
  useSubscription(promptSuggestions.onState, scope, { onData: setView });

  const hasInput = draft.text !== '' || !isEmptyDraft(draft);
  const dismiss = useEffectEvent((observed: SuggestionView) => {
    // The suggestion is already hidden. At worst it returns when the box is emptied.
    promptSuggestions.invalidateInput.mutate(observed).catch(() => {});
  });
  useEffect(() => {
    if (hasInput && view?.canonicalSourceTurnId) dismiss(view);
  }, [hasInput, view]);

  const text = view?.suggestion?.text;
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
