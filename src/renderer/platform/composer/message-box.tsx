import {
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { classNames } from '../design/class-names.ts';
import { TypedTextArea } from '../design/typed-text-area.tsx';
import { t } from '../locale/t.ts';
import { isEmptyDraft, type Draft, type Mention } from './draft.ts';
import { editText } from './edit-text.ts';
import { splitAtMentions, withOwnLabel } from './message-parts.ts';
import { matchesQuery } from '../workbench/use-composer-sections.ts';
import { SuggestionList } from './suggestion-list.tsx';
import { readSuggestionRequest, useSuggestions, type Suggestion } from './suggestions.ts';

interface MessageBoxProps {
  draft: Draft;
  onWrite: (text: string) => void;
  /** Receives a mention before its label is written into the text. */
  onMention: (mention: Mention) => void;
  onSubmit: () => void;
  onPaste: (event: ClipboardEvent) => void;
  placeholder: string;
  /** The folder in which "@" searches for files. */
  directory?: string;
  ref?: Ref<HTMLTextAreaElement>;
}

/** Shared by the text area and the mention highlights behind it, which must wrap identically. */
const textClass =
  'col-start-1 row-start-1 min-w-0 wrap-break-word whitespace-pre-wrap [unicode-bidi:plaintext]';

/** A growing text area with suggestions for "@" and "/". */
export function MessageBox(props: MessageBoxProps) {
  const { draft, onWrite, onMention, onSubmit, directory, ref } = props;
  const { text, mentions } = draft;
  const listId = useId();
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => box.current!);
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

  const change = (next: string): void => {
    onWrite(next);
    setCursor(box.current?.selectionStart);
    setChoice(0);
    setIsWaiting(false);
  };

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

  /** Deletes the whole mention before the cursor. */
  const removeMentionBefore = (event: KeyboardEvent): void => {
    const { selectionStart = 0, selectionEnd = 0 } = box.current ?? {};
    const mention = mentions.find(({ label }) => text.slice(0, selectionStart).endsWith(label));
    if (!box.current || !mention || selectionStart !== selectionEnd) return;
    event.preventDefault();
    const start = selectionStart - mention.label.length;
    editText(box.current, '', { start, end: selectionStart });
  };

  const handleKey = (event: KeyboardEvent): void => {
    // Once the user has typed on, the search would come too late for the choice that they made with Enter.
    if (isWaiting && current && startsTyping(event)) accept(current);
    // During IME composition, as for Chinese or Japanese, the keys select candidates.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    // The list still shows what an earlier search has found.
    if (isSearching && (event.key === 'Tab' || isEnter(event))) {
      event.preventDefault();
      setIsWaiting(true);
      return;
    }
    if (chosen) {
      const steps: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
      const step = steps[event.key];
      if (step !== undefined) {
        event.preventDefault();
        setChoice((choice + step + suggestions.length) % suggestions.length);
        return;
      }
      if (event.key === 'Enter' || event.key === 'Tab') {
        event.preventDefault();
        accept(chosen);
        return;
      }
      if (event.key === 'Escape') {
        event.preventDefault();
        setCursor(undefined);
        return;
      }
    }
    if (event.key === 'Backspace') removeMentionBefore(event);
    if (!isEnter(event)) return;
    // In an empty box, Ctrl+Enter is left to the approval card.
    if ((event.ctrlKey || event.metaKey) && isEmptyDraft(draft)) return;
    event.preventDefault();
    onSubmit();
  };

  const command = mentions.find(
    ({ label }) => label.startsWith('/') && `${text} `.startsWith(`${label} `),
  );
  // Without a mention there is nothing to mark, and a long text need not be laid out twice.
  const marked =
    mentions.length > 0
      ? [
          ...(command ? [command] : []),
          ...splitAtMentions(text.slice(command?.label.length ?? 0), mentions),
        ]
      : [];

  return (
    <>
      {chosen && (
        <SuggestionList
          id={listId}
          suggestions={suggestions}
          chosen={chosen}
          onChoose={(suggestion) => {
            accept(suggestion);
            box.current?.focus();
          }}
        />
      )}
      <div className="grid max-h-[40vh] overflow-y-auto px-4 pt-3 text-reading">
        <div aria-hidden className={classNames(textClass, 'text-transparent')}>
          {marked.map((piece, index) =>
            typeof piece === 'string' ? (
              piece
            ) : (
              <mark key={index} className="rounded-[4px] bg-accent-soft text-transparent">
                {piece.label}
              </mark>
            ),
          )}
          {command?.hint && text === `${command.label} ` && (
            <span className="text-faint">{command.hint}</span>
          )}{' '}
        </div>
        <TypedTextArea
          ref={box}
          rows={1}
          aria-label={t('composer.message')}
          aria-autocomplete="list"
          aria-controls={chosen && listId}
          aria-activedescendant={chosen && `${listId}-${suggestions.indexOf(chosen)}`}
          placeholder={props.placeholder}
          value={text}
          onChange={(event) => change(event.target.value)}
          onSelect={(event) => setCursor(event.currentTarget.selectionStart)}
          onBlur={() => setCursor(undefined)}
          onKeyDown={handleKey}
          onPaste={props.onPaste}
          className={classNames(
            textClass,
            'field-sizing-content resize-none overflow-hidden bg-transparent outline-none',
          )}
        />
      </div>
    </>
  );
}

/** Returns whether the key adds to the text, also as the first one of an IME composition. */
function startsTyping({ key, keyCode, ctrlKey, metaKey, nativeEvent }: KeyboardEvent): boolean {
  if (nativeEvent.isComposing) return false;
  return keyCode === 229 || (key.length === 1 && !ctrlKey && !metaKey);
}

function isEnter({ key, shiftKey, altKey }: KeyboardEvent): boolean {
  return key === 'Enter' && !shiftKey && !altKey;
}
