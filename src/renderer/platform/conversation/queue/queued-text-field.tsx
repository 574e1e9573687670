import type { KeyboardEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { focusAtEnd } from '#renderer/platform/design/focus-at-end.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface QueuedTextFieldProps {
  text: string;
  isSaving?: boolean;
  onChange: (text: string) => void;
  onSave: () => void;
  onCancel: () => void;
}

/** Edits the text of something that waits for its turn. Enter saves it, and Escape leaves it as it was. */
export function QueuedTextField({
  text,
  isSaving,
  onChange,
  onSave,
  onCancel,
}: QueuedTextFieldProps) {
  const handleKey = (event: KeyboardEvent): void => {
    if (event.nativeEvent.isComposing) return;
    if (event.key !== 'Escape' && (event.key !== 'Enter' || event.shiftKey)) return;
    event.preventDefault();
    if (event.key === 'Escape') onCancel();
    else onSave();
  };
  return (
    <div className="flex flex-col gap-1.5 p-1">
      <TextArea
        ref={focusAtEnd}
        isLabelHidden
        label={t('queue.edit')}
        rows={2}
        value={text}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={handleKey}
      />
      <div className="flex justify-end gap-1">
        <Button size="small" kind="quiet" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="small" isBusy={isSaving} onClick={onSave}>
          {t('queue.save')}
        </Button>
      </div>
    </div>
  );
}
