import {
  useId,
  useImperativeHandle,
  useRef,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { classNames } from '../design/class-names.ts';
import { TypedTextArea } from '../design/typed-text-area.tsx';
import { t } from '../locale/t.ts';
import { isEmptyDraft, type Draft, type Mention } from './draft.ts';
import { editText } from './edit-text.ts';
import { MentionMarks } from './mention-marks.tsx';
import { SuggestionList } from './suggestion-list.tsx';
import { isEnter, useSuggestionChoice } from './use-suggestion-choice.ts';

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
  const { draft, onWrite, onSubmit, ref } = props;
  const { text, mentions } = draft;
  const listId = useId();
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => box.current!);
  const choice = useSuggestionChoice({ ...props, box });
  const { suggestions, chosen, accept, moveCursor } = choice;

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
    if (choice.handleKey(event)) return;
    if (event.key === 'Backspace') removeMentionBefore(event);
    if (!isEnter(event)) return;
    // In an empty box, Ctrl+Enter is left to the approval card.
    if ((event.ctrlKey || event.metaKey) && isEmptyDraft(draft)) return;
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
        <MentionMarks text={text} mentions={mentions} className={textClass} />
        <TypedTextArea
          ref={box}
          rows={1}
          aria-label={t('composer.message')}
          aria-autocomplete="list"
          aria-controls={chosen && listId}
          aria-activedescendant={chosen && `${listId}-${suggestions.indexOf(chosen)}`}
          placeholder={props.placeholder}
          value={text}
          onChange={({ target }) => {
            onWrite(target.value);
            choice.restart(target.selectionStart);
          }}
          onSelect={(event) => moveCursor(event.currentTarget.selectionStart)}
          onBlur={() => moveCursor(undefined)}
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
