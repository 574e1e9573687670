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
import { classNames } from '../design/class-names.ts';
import { t } from '../locale/t.ts';
import { isEmptyDraft, type Draft } from './draft.ts';
import { splitAtMentions, withOwnLabel } from './message-parts.ts';
import { SuggestionList } from './suggestion-list.tsx';
import { readSuggestionRequest, useSuggestions, type Suggestion } from './suggestions.ts';

interface MessageBoxProps {
  draft: Draft;
  onChange: (change: Pick<Draft, 'text' | 'mentions'>) => void;
  onSubmit: () => void;
  onPaste: (event: ClipboardEvent) => void;
  placeholder: string;
  /** The folder in which "@" searches for files. */
  directory?: string;
  ref?: Ref<HTMLTextAreaElement>;
}

/** Shared by the text area and the mention highlights behind it, which must wrap identically. */
const textClass = 'col-start-1 row-start-1 min-w-0 wrap-anywhere whitespace-pre-wrap';

/** A growing text area with suggestions for "@" and "/". */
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

  // Setting the value moves the cursor to the end, so its position is restored after the render.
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

  const accept = (suggestion: Suggestion): void => {
    if (!request || cursor === undefined) return;
    if ('run' in suggestion) {
      change(text.slice(0, request.start) + text.slice(cursor));
      suggestion.run();
      return;
    }
    const mention = withOwnLabel({ ...suggestion.mention, hint: suggestion.hint }, mentions);
    const end = request.start + mention.label.length + 1;
    const next = `${text.slice(0, request.start)}${mention.label} ${text.slice(cursor)}`;
    const others = mentions.filter(({ label }) => label !== mention.label);
    onChange({ text: next, mentions: [...others, mention] });
    setCursor(undefined);
    cursorAfterChange.current = end;
  };

  /** Deletes the whole mention before the cursor. */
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
    // During IME composition, as for Chinese or Japanese, the keys select candidates.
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
    // In an empty box, Ctrl+Enter is left to the approval card.
    if ((event.ctrlKey || event.metaKey) && isEmptyDraft(draft)) return;
    event.preventDefault();
    onSubmit();
  };

  const command = mentions.find(
    ({ label }) => label.startsWith('/') && `${text} `.startsWith(`${label} `),
  );
  const marked = [
    ...(command ? [command] : []),
    ...splitAtMentions(text.slice(command?.label.length ?? 0), mentions),
  ];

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
