import { ArrowUp, Square } from 'lucide-react';
import { type ReactNode, type RefObject, useRef } from 'react';
import { FileInput } from '../design/file-input.tsx';
import { IconButton } from '../design/icon-button.tsx';
import { t } from '../locale/t.ts';
import { DictationBar, DictationButton } from '../voice/session/dictation-controls.tsx';
import { isEmptyDraft, type Mention } from './draft.ts';
import { appendWord } from './edit-text.ts';
import { withOwnLabel } from './mentions.ts';
import { ModeMenu } from './mode-menu.tsx';
import { type FolderEntry, PlusMenu } from './plus-menu.tsx';
import { ToolbarMenus } from './quiet-menu.tsx';
import type { useComposerDraft } from './use-composer-draft.ts';
import type { useSpokenDraft } from './use-spoken-draft.ts';

export interface ToolbarOptions {
  /** The key of the draft to edit. */
  conversation: string;
  /** The folder in which "@" searches for files. */
  directory?: string;
  /** Absent if there is no task yet. */
  folderEntry?: FolderEntry;
  /** Given while a turn is running. */
  onStop?: () => void;
  /** Hides the choice of the mode, where the agent has only one. */
  hasOneMode?: boolean;
  /** Extra menus for the left and right side of the toolbar. */
  startMenus?: ReactNode;
  endMenus?: ReactNode;
}

interface ComposerToolbarProps {
  options: ToolbarOptions;
  box: RefObject<HTMLTextAreaElement | null>;
  composed: ReturnType<typeof useComposerDraft>;
  spoken: ReturnType<typeof useSpokenDraft>;
  /** Absent if messages cannot have files. */
  onAttach: ((files: readonly File[]) => void) | undefined;
}

/** Offers what can be added to the message, its settings, and the buttons that speak, send and stop. */
export function ComposerToolbar(props: ComposerToolbarProps) {
  const { options, box, composed, spoken, onAttach } = props;
  const { onStop } = options;
  const { draft, mode, edit } = composed;
  const { dictation, send } = spoken;
  const isEmpty = isEmptyDraft(draft);
  const picker = useRef<HTMLInputElement>(null);
  const appendMention = (chosen: Mention): void => {
    if (!box.current) return;
    const mention = withOwnLabel(chosen, draft.mentions);
    composed.mention(mention);
    appendWord(box.current, `${mention.label} `);
  };
  return (
    <div className="group/toolbar flex items-center gap-1 p-2">
      <FileInput ref={picker} multiple onChoose={(files) => onAttach?.(files)} />
      {dictation.isActive ? (
        <DictationBar dictation={dictation} />
      ) : (
        <ToolbarMenus box={box}>
          <PlusMenu
            conversation={options.conversation}
            directory={options.directory}
            onAttach={onAttach && (() => picker.current?.click())}
            folderEntry={options.folderEntry}
            onMention={appendMention}
          />
          {!options.hasOneMode && (
            <ModeMenu mode={mode} onChange={(next) => edit({ mode: next })} />
          )}
          {options.startMenus}
          <div className="flex-1" />
          {options.endMenus}
          <DictationButton dictation={dictation} />
        </ToolbarMenus>
      )}
      {/* While the user speaks, the square would seem to end the recording. */}
      {!dictation.isActive && (
        <SendButtons
          isEmpty={isEmpty}
          onSend={() => void send()}
          onStop={
            onStop &&
            (() => {
              onStop();
              // The button disappears when the turn ends, and would take the focus with it.
              box.current?.focus();
            })
          }
        />
      )}
    </div>
  );
}

interface SendButtonsProps {
  isEmpty: boolean;
  onSend: () => void;
  /** Given while a turn is running. */
  onStop: (() => void) | undefined;
}

/** Stops the turn or sends the message. While a turn runs, a message can be sent once there is one. */
function SendButtons({ isEmpty, onSend, onStop }: SendButtonsProps) {
  return (
    <>
      {onStop && (
        <IconButton
          kind="secondary"
          icon={Square}
          className="[&_svg]:size-3 [&_svg]:fill-current"
          label={t('composer.stop')}
          shortcut="escape"
          tooltipSide="top"
          onClick={onStop}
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
          onClick={onSend}
        />
      )}
    </>
  );
}
