import { SendHorizontal } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { AttachmentChip } from '#renderer/platform/composer/attachment-chip.tsx';
import type { Attachment } from '#renderer/platform/composer/draft.ts';
import { buildMessageParts } from '#renderer/platform/composer/message-parts.ts';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { type FloatingTask, FloatingTaskSubmission } from './task-submission.ts';
import { installFloatingTextSelection } from './text-selection.ts';

interface FloatingTaskInputProps {
  prompt: string;
  onWrite: (prompt: string) => void;
  attachments?: readonly Attachment[];
  onRemoveAttachment?: (attachment: Attachment) => void;
  materialIds?: FloatingTask['materialIds'];
  /** Set while something else, such as an upload, has to finish first. */
  isBlocked?: boolean;
  /** Called once the agent has the task. */
  onSent: () => void;
}

const submission = new FloatingTaskSubmission({
  invoke: async (operation, payload) =>
    getDesktopApi().invokeFloatingSurface?.({ capability: 'ui.surface', operation, payload }),
});

/** The small composer of a floating surface. After a failure it keeps the text, so that the user can send it again. */
export function FloatingTaskInput(props: FloatingTaskInputProps) {
  const { prompt, attachments = [], materialIds = [], isBlocked = false, onSent } = props;
  const { onWrite, onRemoveAttachment } = props;
  const root = useRef<HTMLFormElement>(null);
  const [isSending, setIsSending] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);
  useEffect(() => installFloatingTextSelection(document, () => root.current), []);

  const submit = async (): Promise<void> => {
    if (!prompt.trim() || isSending || isBlocked) return;
    setIsSending(true);
    setHasFailed(false);
    const files = buildMessageParts({ text: '', mentions: [], attachments: [...attachments] });
    const isSent = await submission.submit({ prompt, attachments: files, materialIds });
    setHasFailed(!isSent);
    setIsSending(false);
    if (isSent) onSent();
  };
  const onKeyDown = (event: KeyboardEvent): void => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void submit();
  };
  return (
    <form
      ref={root}
      className="flex items-end gap-2 rounded-card border border-line-strong bg-raised p-2"
      onSubmit={(event) => {
        event.preventDefault();
        void submit();
      }}
    >
      <div className="min-w-0 flex-1">
        {attachments.length > 0 && (
          <div className="mb-2 flex max-h-28 flex-wrap gap-2 overflow-y-auto">
            {attachments.map((attachment) => (
              <AttachmentChip
                key={attachment.id}
                attachment={attachment}
                onRemove={onRemoveAttachment && (() => onRemoveAttachment(attachment))}
              />
            ))}
          </div>
        )}
        <TextArea
          autoFocus
          isLabelHidden
          rows={1}
          label={t('quickPick.label')}
          placeholder={t('quickPick.placeholder')}
          value={prompt}
          error={hasFailed ? t('floatingTask.failed') : undefined}
          onChange={({ target }) => onWrite(target.value)}
          onKeyDown={onKeyDown}
        />
      </div>
      <IconButton
        type="submit"
        icon={SendHorizontal}
        label={t('quickPick.start')}
        disabled={!prompt.trim() || isSending || isBlocked}
      />
    </form>
  );
}
