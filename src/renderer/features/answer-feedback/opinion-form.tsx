import { type SubmitEvent, useSyncExternalStore } from 'react';
import * as z from 'zod/mini';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { ToggleChips } from '#renderer/platform/design/toggle-chips.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import type { DesktopTurnFeedbackController } from './turn-feedback-controller.ts';

const writtenSchema = z.object({ reasons: z.array(z.string()), comment: z.string() });

interface OpinionFormProps {
  controller: DesktopTurnFeedbackController;
  /** Names what is written here, which is kept until it is sent, and its conversation. */
  keptAs: { name: string; subChatId?: string };
  onClose: () => void;
}

/** Asks for the reasons of an opinion, as the feedback service wants to know them. */
export function OpinionForm({ controller, keptAs, onClose }: OpinionFormProps) {
  const snapshot = useSyncExternalStore(controller.subscribe, controller.getSnapshot);
  const { form, view, conflictDraft, saving } = snapshot;
  const { kind, commentMode, otherOptionId, commentMaxLength } = controller.getFormDisplay();
  // A click beside the form closes it.
  const [written, setWritten] = useKeptText({ ...keptAs, schema: writtenSchema });
  const {
    reasons = conflictDraft?.reasonOptionIds ?? view?.reasonOptionIds ?? [],
    comment = conflictDraft?.comment ?? view?.comment ?? '',
  } = written ?? {};
  const isCommentShown =
    kind === 'text' ||
    commentMode === 'always' ||
    (otherOptionId !== undefined && reasons.includes(otherOptionId));
  const close = (): void => {
    setWritten(undefined);
    onClose();
  };
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    const change = { reasonOptionIds: reasons, comment: isCommentShown ? comment.trim() : '' };
    controller.write(change, true, {
      action: 'comment',
      onResult(isSaved) {
        if (!isSaved) return;
        toast.success(t('answerFeedback.thanks'));
        close();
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
          onChange={(next) => setWritten({ reasons: next, comment })}
        />
      )}
      {isCommentShown && (
        <TextArea
          label={t(`answerFeedback.comment.${view?.attitude ?? 'none'}`)}
          autoFocus
          maxLength={commentMaxLength}
          value={comment}
          onChange={({ target }) => setWritten({ reasons: [...reasons], comment: target.value })}
        />
      )}
      <p className="text-small text-muted">
        {t(form?.isLocalOnly ? 'answerFeedback.staysHere' : 'answerFeedback.scope')}
      </p>
      <div className="flex justify-end gap-2">
        <Button onClick={close}>{t('common.cancel')}</Button>
        <Button type="submit" kind="primary" isBusy={saving}>
          {t(form?.isLocalOnly ? 'feedback.save' : 'feedback.send')}
        </Button>
      </div>
    </form>
  );
}
