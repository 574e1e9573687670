import { ArrowUp, Paperclip, Square } from 'lucide-react';
import {
  useEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type DragEvent,
  type ReactNode,
} from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { AttachmentChip } from './attachment-chip.tsx';
import { readFiles } from './attach-files.ts';
import { emptyDraft, isEmptyDraft, useDraft } from './draft.ts';
import { MessageBox } from './message-box.tsx';
import { buildMessage, textAttachment, type OutgoingMessage } from './message-parts.ts';

interface ComposerProps {
  /** Whose draft it shows; a conversation's id, or "new". */
  conversation: string;
  placeholder: string;
  /** Where "@" looks for files. */
  directory?: string;
  /** Settles when the message is safe; only then it leaves the composer. */
  onSend: (message: OutgoingMessage) => Promise<void>;
  /** Given while the agent works. */
  onStop?: () => Promise<void>;
  isLarge?: boolean;
  /** Quiet menus at the start and end of the last line. */
  startMenus?: ReactNode;
  endMenus?: ReactNode;
}

/** A text this long would bury what the person wants to say about it. */
const longPaste = { characters: 4000, lines: 60 };

export function Composer(props: ComposerProps) {
  const { conversation, onSend, onStop, isLarge = false } = props;
  const [draft, setDraft] = useDraft(conversation);
  const [isSending, setIsSending] = useState(false);
  const [isDropTarget, setIsDropTarget] = useState(false);
  const box = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const isEmpty = isEmptyDraft(draft);

  useEffect(() => box.current?.focus(), [conversation]);

  const attach = async (files: readonly File[]): Promise<void> => {
    try {
      const attachments = await readFiles(files);
      setDraft((now) => ({ ...now, attachments: [...now.attachments, ...attachments] }));
    } catch (error) {
      showErrorToast(error, { FILE_NOT_ON_DISK: 'composer.fileNotOnDisk' });
    }
    box.current?.focus();
  };

  const paste = (event: ClipboardEvent): void => {
    const { files } = event.clipboardData;
    const text = event.clipboardData.getData('text/plain');
    if (files.length > 0 && !text) {
      event.preventDefault();
      void attach([...files]);
    } else if (
      text.length > longPaste.characters ||
      text.split('\n').length > longPaste.lines
    ) {
      event.preventDefault();
      setDraft((now) => ({ ...now, attachments: [...now.attachments, textAttachment(text)] }));
    }
  };

  const drop = (event: DragEvent): void => {
    event.preventDefault();
    setIsDropTarget(false);
    void attach([...event.dataTransfer.files]);
  };

  const send = async (): Promise<void> => {
    if (isEmpty || isSending) return;
    setIsSending(true);
    try {
      await onSend(buildMessage(draft));
      // What was written meanwhile stays.
      setDraft((now) => (now === draft ? emptyDraft : now));
    } catch (error) {
      showErrorToast(error);
    } finally {
      setIsSending(false);
    }
  };

  return (
    <form
      aria-label={t('composer.label')}
      onSubmit={(event) => event.preventDefault()}
      onDragOver={(event) => {
        if (!event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        setIsDropTarget(true);
      }}
      onDragLeave={() => setIsDropTarget(false)}
      onDrop={drop}
      className={classNames(
        '@container relative rounded-card border bg-raised transition-colors',
        isDropTarget ? 'border-accent' : 'border-line-strong focus-within:border-faint',
      )}
    >
      {draft.attachments.length > 0 && (
        <ul className="flex flex-wrap gap-2 px-3 pt-3">
          {draft.attachments.map((attachment) => (
            <li key={attachment.id}>
              <AttachmentChip
                attachment={attachment}
                onRemove={() =>
                  setDraft((now) => ({
                    ...now,
                    attachments: now.attachments.filter(({ id }) => id !== attachment.id),
                  }))
                }
              />
            </li>
          ))}
        </ul>
      )}
      <div className={isLarge ? 'min-h-20' : undefined} onClick={() => box.current?.focus()}>
        <MessageBox
          ref={box}
          draft={draft}
          onChange={(change) => setDraft((now) => ({ ...now, ...change }))}
          onSubmit={() => void send()}
          onPaste={paste}
          placeholder={props.placeholder}
          directory={props.directory}
        />
      </div>
      <div className="flex items-center gap-1 p-2">
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={(event) => {
            void attach([...(event.target.files ?? [])]);
            event.target.value = '';
          }}
        />
        <IconButton
          icon={Paperclip}
          label={t('composer.attach')}
          tooltipSide="top"
          onClick={() => picker.current?.click()}
        />
        {props.startMenus}
        <div className="flex-1" />
        {props.endMenus}
        {onStop && (
          <IconButton
            kind="secondary"
            icon={Square}
            label={t('composer.stop')}
            tooltipSide="top"
            onClick={() => void onStop()}
          />
        )}
        {(!onStop || !isEmpty) && (
          <IconButton
            kind="primary"
            icon={ArrowUp}
            label={t('composer.send')}
            shortcut="enter"
            tooltipSide="top"
            disabled={isEmpty}
            onClick={() => void send()}
          />
        )}
      </div>
    </form>
  );
}
