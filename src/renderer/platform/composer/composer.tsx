import {
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react';
import { classNames } from '../design/class-names.ts';
import { focusAtEnd } from '../design/focus-at-end.ts';
import { t } from '../locale/t.ts';
import type { SaveUpload } from './attach-files.ts';
import { AttachmentList } from './attachment-list.tsx';
import type { InteractionMode } from './draft.ts';
import { MessageBox } from './message-box.tsx';
import { pastedText, type OutgoingMessage } from './message-parts.ts';
import { readPaste } from './read-paste.ts';
import { type EarlyText, replaceStartScreen } from '../desktop/start-screen.ts';
import { useUncoverConversation } from '../workbench/panel/uncover-conversation.ts';
import { useIncomingFiles } from './incoming-files.ts';
import { ComposerToolbar, type ToolbarOptions } from './composer-toolbar.tsx';
import { useComposerDraft } from './use-composer-draft.ts';
import { useFileDrop } from './use-file-drop.ts';
import { useSpokenDraft } from './use-spoken-draft.ts';
import { useTypingAnywhere } from './use-typing-anywhere.ts';
import { DictationProblem } from '../voice/session/dictation-controls.tsx';

interface ComposerProps extends ToolbarOptions {
  /** Applies until the user selects a mode. */
  defaultMode?: InteractionMode;
  placeholder: string;
  /** Resolves once the message is stored. If it rejects, the text returns to the draft. */
  onSend: (message: OutgoingMessage) => Promise<void>;
  /** Absent if messages cannot have files. */
  onUpload?: SaveUpload;
  /** Receives the key events that bubble up from the composer. */
  onKeyDown?: (event: KeyboardEvent) => void;
  isLarge?: boolean;
  /** Rendered inside the frame, above the attachments. */
  header?: ReactNode;
  ref?: Ref<HTMLTextAreaElement>;
}

/** The message box with its attachments and toolbar. */
export function Composer(props: ComposerProps) {
  const { conversation, isLarge = false, defaultMode = 'agent' } = props;
  const composed = useComposerDraft({ ...props, defaultMode });
  const takesFiles = props.onUpload !== undefined;
  const { draft, write, attachingCount } = composed;
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(props.ref, () => box.current!);

  useStartScreenText(conversation, box, composed.receive);
  const spoken = useSpokenDraft(conversation, box, composed);
  const { dictation, send } = spoken;

  const uncover = useUncoverConversation();
  const attach = (files: readonly File[]): void => {
    composed.attach(files);
    uncover();
    box.current?.focus();
  };
  useIncomingFiles(attach, { isEnabled: takesFiles });
  const isDropTarget = useFileDrop(attach) && takesFiles;
  useTypingAnywhere(box);

  const paste = (event: ClipboardEvent): void => {
    const pasted = readPaste(event.clipboardData);
    if (!pasted) return composed.notePasted(event.clipboardData.getData('text/plain'));
    if ('files' in pasted) attach(pasted.files);
    else composed.add([pastedText(pasted.text)]);
    event.preventDefault();
  };

  return (
    <form
      aria-label={t('composer.label')}
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
      onKeyDown={props.onKeyDown}
      className={classNames(
        '@container relative rounded-card border bg-raised transition-colors',
        isDropTarget ? 'border-accent' : 'border-line-strong focus-within:border-muted/45',
      )}
    >
      {props.header}
      <AttachmentList
        attachments={draft.attachments}
        attachingCount={attachingCount}
        onRemove={(attachment) => {
          composed.remove(attachment);
          // The button disappears, and would take the focus with it.
          box.current?.focus();
        }}
      />
      <div className={isLarge ? 'min-h-20' : undefined} onClick={() => box.current?.focus()}>
        <MessageBox
          ref={box}
          key={conversation}
          draft={draft}
          onWrite={write}
          onMention={composed.mention}
          onSubmit={() => void send()}
          onPaste={paste}
          placeholder={isDropTarget ? t('composer.dropFiles') : props.placeholder}
          directory={props.directory}
        />
      </div>
      <DictationProblem dictation={dictation} />
      <ComposerToolbar
        options={props}
        box={box}
        composed={composed}
        spoken={spoken}
        onAttach={takesFiles ? attach : undefined}
      />
    </form>
  );
}

/** Takes over the text and the focus from the screen that is shown while the page loads. */
function useStartScreenText(
  conversation: string,
  box: RefObject<HTMLTextAreaElement | null>,
  receive: (typed: EarlyText) => void,
): void {
  const takeOver = useEffectEvent((typed: EarlyText | undefined) => {
    if (typed) receive(typed);
    focusAtEnd(box.current);
  });
  // Before the next key, which would be lost otherwise.
  useLayoutEffect(() => replaceStartScreen((typed) => takeOver(typed)), [conversation]);
}
