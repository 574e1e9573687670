import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { matchesQuery } from '../workbench/use-composer-sections.ts';
import type { Draft, Mention } from './draft.ts';
import { editText } from './edit-text.ts';
import { withOwnLabel } from './mentions.ts';
import { readSuggestionRequest, type Suggestion, useSuggestions } from './suggestions.ts';

interface Options {
  draft: Draft;
  box: RefObject<HTMLTextAreaElement | null>;
  /** The folder in which "@" searches for files. */
  directory?: string;
  /** Receives a mention before its label is written into the text. */
  onMention: (mention: Mention) => void;
  /** Called for an Enter that has waited for a search which found nothing. */
  onSubmit: () => void;
}

/** Lets the user choose one of the suggestions for what stands before the cursor. */
export function useSuggestionChoice({ draft, box, directory, onMention, onSubmit }: Options) {
  const { text, mentions } = draft;
  const [cursor, setCursor] = useState<number>();
  const [choice, setChoice] = useState(0);
  const before = text.slice(0, cursor);
  const isAsking = cursor !== undefined && !mentions.some(({ label }) => before.endsWith(label));
  const request = isAsking ? readSuggestionRequest(before) : undefined;
  const { suggestions, isSearching } = useSuggestions(request, directory);
  const chosen = suggestions[choice] ?? suggestions[0];
  /** The suggestion to take before the search has ended. Those of an earlier search may not match any more. */
  const current = [...suggestions.slice(choice), ...suggestions].find((suggestion) =>
    matchesQuery(suggestion, request?.query ?? ''),
  );
  /** True from Enter during a search to the next change of the text. */
  const [isWaiting, setIsWaiting] = useState(false);

  const accept = (suggestion: Suggestion): void => {
    if (!box.current || !request || cursor === undefined) return;
    const range = { start: request.start, end: cursor };
    if ('run' in suggestion) {
      editText(box.current, '', range);
      suggestion.run();
      return;
    }
    const mention = withOwnLabel({ ...suggestion.mention, hint: suggestion.hint }, mentions);
    onMention(mention);
    editText(box.current, `${mention.label} `, range);
  };

  const acceptOrSubmit = useEffectEvent(() => {
    if (chosen) accept(chosen);
    else onSubmit();
  });
  useEffect(() => {
    if (isWaiting && !isSearching) acceptOrSubmit();
  }, [isWaiting, isSearching]);

  /** Returns whether the key was meant for the suggestions or an input method. */
  const handleKey = (event: KeyboardEvent): boolean => {
    // Once the user has typed on, the search would come too late for the choice that they made with Enter.
    if (isWaiting && current && startsTyping(event)) accept(current);
    // During IME composition, as for Chinese or Japanese, the keys select candidates.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return true;
    const isAccepting = event.key === 'Tab' || isEnter(event);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // The list still shows what an earlier search has found.
    if (isSearching && isAccepting) setIsWaiting(true);
    else if (!chosen) return false;
    else if (step) setChoice((choice + step + suggestions.length) % suggestions.length);
    else if (event.key === 'Enter' || event.key === 'Tab') accept(chosen);
    else if (event.key === 'Escape') setCursor(undefined);
    else return false;
    event.preventDefault();
    return true;
  };

  return {
    suggestions,
    chosen,
    accept,
    handleKey,
    /** Receives the position of the cursor, or undefined once the field has lost the focus. */
    moveCursor: setCursor,
    /** Begins anew after a change of the text. */
    restart(position: number): void {
      setCursor(position);
      setChoice(0);
      setIsWaiting(false);
    },
  };
}

/** Returns whether the key adds to the text, also as the first one of an IME composition. */
function startsTyping({ key, keyCode, ctrlKey, metaKey, nativeEvent }: KeyboardEvent): boolean {
  if (nativeEvent.isComposing) return false;
  return keyCode === 229 || (key.length === 1 && !ctrlKey && !metaKey);
}

export function isEnter({ key, shiftKey, altKey }: KeyboardEvent): boolean {
  return key === 'Enter' && !shiftKey && !altKey;
}
