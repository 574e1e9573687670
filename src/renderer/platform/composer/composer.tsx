import { useAtomValue } from 'jotai';
import { ArrowUp, Square } from 'lucide-react';
import {
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react';
import { fileNameOf } from '#shared/files/file-name.ts';
import { FileInput } from '../design/file-input.tsx';
import { classNames } from '../design/class-names.ts';
import { focusAtEnd } from '../design/focus-at-end.ts';
import { IconButton } from '../design/icon-button.tsx';
import { Spinner } from '../design/spinner.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import type { SaveUpload } from './attach-files.ts';
import { AttachmentChip } from './attachment-chip.tsx';
import {
  type Attachment,
  isEmptyDraft,
  type InteractionMode,
  type Mention,
  subChatOf,
  useDraftAccess,
} from './draft.ts';
import { editText } from './edit-text.ts';
import { MessageBox } from './message-box.tsx';
import { isLongText, pastedText, withOwnLabel, type OutgoingMessage } from './message-parts.ts';
import { ModeMenu } from './mode-menu.tsx';
import { PlusMenu } from './plus-menu.tsx';
import { MessageBoxContext, type RestingMenus, RestingMenusContext } from './quiet-menu.tsx';
import { type EarlyText, replaceStartScreen } from '../desktop/start-screen.ts';
import { useUncoverConversation } from '../workbench/panel/uncover-conversation.ts';
import { useIncomingFiles } from './incoming-files.ts';
import { useComposerDraft } from './use-composer-draft.ts';
import { useFileDrop } from './use-file-drop.ts';
import { useTypingAnywhere } from './use-typing-anywhere.ts';
import { referenceOpenerAtom } from './view-references.ts';
import {
  confirmOmission,
  DictationBar,
  DictationButton,
  DictationProblem,
} from '../voice/session/dictation-controls.tsx';
import { withSpaces } from '../voice/session/insert-spoken.ts';
import { useDictation } from '../voice/session/use-dictation.ts';

interface ComposerProps {
  /** The key of the draft to edit. */
  conversation: string;
  /** Applies until the user selects a mode. */
  defaultMode?: InteractionMode;
  placeholder: string;
  /** The folder in which "@" searches for files. */
  directory?: string;
  /** Resolves once the message is stored. If it rejects, the text returns to the draft. */
  onSend: (message: OutgoingMessage) => Promise<void>;
  /** Absent if messages cannot have files. */
  onUpload?: SaveUpload;
  /** Lets the user give the agent a further folder. Absent if there is no task yet. */
  onAddFolder?: () => void;
  /** Given while a turn is running. */
  onStop?: () => void;
  /** Receives the key events that bubble up from the composer. */
  onKeyDown?: (event: KeyboardEvent) => void;
  /** Hides the choice of the mode, where the agent has only one. */
  hasOneMode?: boolean;
  isLarge?: boolean;
  /** Rendered inside the frame, above the attachments. */
  header?: ReactNode;
  /** Extra menus for the left and right side of the toolbar. */
  startMenus?: ReactNode;
  endMenus?: ReactNode;
  ref?: Ref<HTMLTextAreaElement>;
}

/** Returns whether a pasted text only names the pasted files, as the file managers of macOS and Linux add it. */
function namesFiles(text: string, files: readonly File[]): boolean {
  const names = text
    .trim()
    .split(/[\r\n]+/)
    .map((line) => fileNameOf(line).normalize());
  return (
    names.length === files.length && files.every(({ name }) => names.includes(name.normalize()))
  );
}

/** The message box with its attachments and toolbar. */
export function Composer(props: ComposerProps) {
  const { conversation, onStop, isLarge = false, defaultMode = 'agent' } = props;
  const composed = useComposerDraft({ ...props, defaultMode });
  const takesFiles = props.onUpload !== undefined;
  const { draft, mode, edit, write, attachingCount } = composed;
  const isEmpty = isEmptyDraft(draft);
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(props.ref, () => box.current!);
  const picker = useRef<HTMLInputElement>(null);
  const [restingMenus] = useState<RestingMenus>(() => new Map());

  const takeOver = useEffectEvent((typed: EarlyText | undefined) => {
    if (typed) composed.receive(typed);
    focusAtEnd(box.current);
  });
  // Before the next key, which would be lost otherwise.
  useLayoutEffect(() => replaceStartScreen((typed) => takeOver(typed)), [conversation]);

  const { change } = useDraftAccess(conversation);
  const dictation = useDictation({
    owner: conversation,
    source: 'composer',
    subChatId: subChatOf(conversation),
    text: draft.text,
    box,
    append: (spoken) =>
      change((before) => ({
        ...before,
        text: before.text + withSpaces(spoken, before.text),
        userMessageId: undefined,
      })),
    onSend: () => void send(),
  });
  const send = async (): Promise<void> => {
    // The message is not complete before the spoken part is in it.
    if (dictation.isActive) return dictation.finish();
    // Without a message, the speech that a failure has left is still wanted.
    if (!isEmpty) {
      if (dictation.retry && !(await confirmOmission())) return;
      dictation.noteSent();
    }
    await composed.send();
  };

  const uncover = useUncoverConversation();
  const attach = (files: readonly File[]): void => {
    composed.attach(files);
    uncover();
    box.current?.focus();
  };
  useIncomingFiles(attach, { isEnabled: takesFiles });
  const isDropTarget = useFileDrop(attach) && takesFiles;
  const findOpener = useAtomValue(referenceOpenerAtom);
  useTypingAnywhere(box);

  const appendMention = (chosen: Mention): void => {
    if (!box.current) return;
    const mention = withOwnLabel(chosen, draft.mentions);
    const separator = /\S$/.test(draft.text) ? ' ' : '';
    const end = box.current.value.length;
    composed.mention(mention);
    editText(box.current, `${separator}${mention.label} `, { start: end, end });
  };

  const { chats } = useRpc();
  const removeAttachment = (attachment: Attachment): void => {
    edit({ attachments: draft.attachments.filter((other) => other !== attachment) });
    const { uploadedTo: subChatId, path } = attachment;
    // An annotation in the same message can refer to the picture. What stays is deleted with the task.
    if (subChatId !== undefined && path !== undefined && !draft.annotations?.length) {
      chats.removeUpload.mutate({ subChatId, path }).catch(() => {});
    }
    // The button disappears, and would take the focus with it.
    box.current?.focus();
  };

  const paste = (event: ClipboardEvent): void => {
    const files = [...event.clipboardData.files];
    const text = event.clipboardData.getData('text/plain');
    if (files.length > 0 && (!text || namesFiles(text, files))) attach(files);
    else if (isLongText(text)) composed.add([pastedText(text)]);
    else return;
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
      {draft.attachments.length + attachingCount > 0 && (
        <ul className="flex flex-wrap gap-2 px-3 pt-3">
          {draft.attachments.map((attachment) => (
            <li key={attachment.id}>
              <AttachmentChip
                attachment={attachment}
                onOpen={findOpener(attachment)}
                onRemove={() => removeAttachment(attachment)}
              />
            </li>
          ))}
          {attachingCount > 0 && (
            <li className="flex h-12 animate-late items-center gap-2 px-2 text-muted">
              <Spinner />
              {t('composer.attaching')}
            </li>
          )}
        </ul>
      )}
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
      <div className="group/toolbar flex items-center gap-1 p-2">
        <FileInput ref={picker} multiple onChoose={attach} />
        {dictation.isActive ? (
          <DictationBar dictation={dictation} />
        ) : (
          <RestingMenusContext value={restingMenus}>
            <PlusMenu
              conversation={conversation}
              directory={props.directory}
              box={box}
              onAttach={props.onUpload && (() => picker.current?.click())}
              onAddFolder={props.onAddFolder}
              onMention={appendMention}
            />
            <MessageBoxContext value={box}>
              {!props.hasOneMode && (
                <ModeMenu mode={mode} onChange={(next) => edit({ mode: next })} />
              )}
              {props.startMenus}
              <div className="flex-1" />
              {props.endMenus}
            </MessageBoxContext>
            <DictationButton dictation={dictation} />
          </RestingMenusContext>
        )}
        {/* While the user speaks, the square would seem to end the recording. */}
        {onStop && !dictation.isActive && (
          <IconButton
            kind="secondary"
            icon={Square}
            className="[&_svg]:size-3 [&_svg]:fill-current"
            label={t('composer.stop')}
            shortcut="escape"
            tooltipSide="top"
            onClick={() => {
              onStop();
              // The button disappears when the turn ends, and would take the focus with it.
              box.current?.focus();
            }}
          />
        )}
        {(!onStop || !isEmpty) && !dictation.isActive && (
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
