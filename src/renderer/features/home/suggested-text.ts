import { atom, useAtom } from 'jotai';
import { useCallback, useEffect, type RefObject } from 'react';
import { useDraft } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';

/** Under which the message of the next task is kept. */
export const newTaskDraft = 'new';

/** What somebody wants to see in the composer of a new task, mentions as their tokens. */
export const suggestedTextAtom = atom<string | undefined>(undefined);

/** Puts texts into the composer, ready to be changed and sent. */
export function useSuggestedText(
  composer: RefObject<HTMLTextAreaElement | null>,
): (text: string) => void {
  const [suggested, setSuggested] = useAtom(suggestedTextAtom);
  const [, setDraft] = useDraft(newTaskDraft);
  const suggest = useCallback(
    (text: string): void => {
      const { text: shown, mentions } = draftOfMessage([{ type: 'text', text }]);
      setDraft((now) => ({ ...now, text: shown, mentions, userMessageId: undefined }));
      composer.current?.focus();
    },
    [composer, setDraft],
  );
  useEffect(() => {
    if (suggested === undefined) return;
    suggest(suggested);
    setSuggested(undefined);
  }, [suggested, setSuggested, suggest]);
  return suggest;
}
