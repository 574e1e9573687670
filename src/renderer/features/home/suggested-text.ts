import { atom, useAtom } from 'jotai';
import { useCallback, useEffect, type RefObject } from 'react';
import { insertSuggestion, newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';

/** Holds text to insert into the composer of a new task. Mentions are written as tokens. */
export const suggestedTextAtom = atom<string | undefined>(undefined);

/** Inserts suggested text into the composer, where the user can edit and send it. */
export function useSuggestedText(
  composer: RefObject<HTMLTextAreaElement | null>,
): (text: string) => void {
  const [suggested, setSuggested] = useAtom(suggestedTextAtom);
  const [, setDraft] = useDraft(newTaskDraft);
  const suggest = useCallback(
    (text: string): void => {
      setDraft((draft) => insertSuggestion(draft, draftOfMessage([{ type: 'text', text }])));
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
