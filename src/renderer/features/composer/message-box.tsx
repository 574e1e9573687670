import {
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { Draft } from './draft.ts';
import { splitAtMentions } from './message-parts.ts';
import { SuggestionList } from './suggestion-list.tsx';
import { readSuggestionRequest, useSuggestions, type Suggestion } from './suggestions.ts';

interface MessageBoxProps {
  draft: Draft;
  onChange: (change: Pick<Draft, 'text' | 'mentions'>) => void;
  onSubmit: () => void;
  onPaste: (event: ClipboardEvent) => void;
  placeholder: string;
  /** Where "@" looks for files. */
  directory?: string;
  ref?: Ref<HTMLTextAreaElement>;
}

/** Of the text and of the marks behind its mentions, which lie exactly on each other. */
const textClass = 'col-start-1 row-start-1 min-w-0 wrap-anywhere whitespace-pre-wrap';

/** The growing text of a message, with what "@" and "/" offer above it. */
export function MessageBox(props: MessageBoxProps) {
  const { draft, onChange, onSubmit, directory, ref } = props;
  const { text, mentions } = draft;
  const listId = useId();
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => box.current!);
  const [cursor, setCursor] = useState<number>();
  const [choice, setChoice] = useState(0);
  const before = text.slice(0, cursor);
  const isAsking = cursor !== undefined && !mentions.some(({ label }) => before.endsWith(label));
  const request = isAsking ? readSuggestionRequest(before) : undefined;
  const suggestions = useSuggestions(request, directory);
  const chosen = suggestions[choice] ?? suggestions[0];

  // The browser puts the cursor to the end of a text that was set from outside.
  const cursorAfterChange = useRef<number>(undefined);
  useLayoutEffect(() => {
    const position = cursorAfterChange.current;
    if (position === undefined) return;
    cursorAfterChange.current = undefined;
    box.current?.setSelectionRange(position, position);
  }, [text]);

  const change = (next: string): void => {
    onChange({ text: next, mentions: mentions.filter(({ label }) => next.includes(label)) });
    setCursor(box.current?.selectionStart);
    setChoice(0);
  };

  const accept = ({ mention }: Suggestion): void => {
    if (!request || cursor === undefined) return;
    const end = request.start + mention.label.length + 1;
    const next = `${text.slice(0, request.start)}${mention.label} ${text.slice(cursor)}`;
    const others = mentions.filter(({ label }) => label !== mention.label);
    onChange({ text: next, mentions: [...others, mention] });
    setCursor(undefined);
    cursorAfterChange.current = end;
  };

  /** A mention goes as a whole. */
  const removeMentionBefore = (event: KeyboardEvent): void => {
    const { selectionStart = 0, selectionEnd = 0 } = box.current ?? {};
    const mention = mentions.find(({ label }) => text.slice(0, selectionStart).endsWith(label));
    if (!mention || selectionStart !== selectionEnd) return;
    event.preventDefault();
    const start = selectionStart - mention.label.length;
    cursorAfterChange.current = start;
    change(text.slice(0, start) + text.slice(selectionStart));
  };

  const handleKey = (event: KeyboardEvent): void => {
    // The key belongs to whoever writes Chinese or Japanese and chooses a word with it.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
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
    if (event.key !== 'Enter' || event.shiftKey || event.altKey) return;
    // With a modifier, the key answers what the agent asks.
    if (event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    onSubmit();
  };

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
          {splitAtMentions(text, mentions).map((piece, index) =>
            typeof piece === 'string' ? (
              piece
            ) : (
              <mark key={index} className="rounded-[4px] bg-accent-soft text-transparent">
                {piece.label}
              </mark>
            ),
          )}{' '}
        </div>
        <textarea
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
