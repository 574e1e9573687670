import { type SubmitEvent, useState, useSyncExternalStore } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { ToggleChips } from '#renderer/platform/design/toggle-chips.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { DesktopTurnFeedbackController } from './turn-feedback-controller.ts';

interface OpinionFormProps {
  controller: DesktopTurnFeedbackController;
  onClose: () => void;
}

/** Asks for the reasons of an opinion, as the feedback service wants to know them. */
export function OpinionForm({ controller, onClose }: OpinionFormProps) {
  const snapshot = useSyncExternalStore(controller.subscribe, controller.getSnapshot);
  const { form, view, conflictDraft, saving } = snapshot;
  const { kind, commentMode, otherOptionId, commentMaxLength } = controller.getFormDisplay();
  const [reasons, setReasons] = useState(
    conflictDraft?.reasonOptionIds ?? view?.reasonOptionIds ?? [],
  );
  const [comment, setComment] = useState(conflictDraft?.comment ?? view?.comment ?? '');
  const isCommentShown =
    kind === 'text' ||
    commentMode === 'always' ||
    (otherOptionId !== undefined && reasons.includes(otherOptionId));
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    const change = { reasonOptionIds: reasons, comment: isCommentShown ? comment.trim() : '' };
    controller.write(change, true, {
      action: 'comment',
      onResult(isSaved) {
        if (!isSaved) return;
        toast.success(t('answerFeedback.thanks'));
        onClose();
      },
    });
  };
  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      {conflictDraft && <Notice tone="info">{t('answerFeedback.conflict')}</Notice>}
      {kind === 'options' && form && form.options.length > 0 && (
        <ToggleChips
          label={t('answerFeedback.reasons')}
          options={form.options}
          chosen={reasons}
          onChange={setReasons}
        />
      )}
      {isCommentShown && (
        <TextArea
          label={t(`answerFeedback.comment.${view?.attitude ?? 'none'}`)}
          autoFocus
          maxLength={commentMaxLength}
          value={comment}
          onChange={({ target }) => setComment(target.value)}
        />
      )}
      <p className="text-small text-muted">{t('answerFeedback.scope')}</p>
      <div className="flex justify-end gap-2">
        <Button onClick={onClose}>{t('common.cancel')}</Button>
        <Button type="submit" kind="primary" isBusy={saving}>
          {t('feedback.send')}
        </Button>
      </div>
    </form>
  );
}
