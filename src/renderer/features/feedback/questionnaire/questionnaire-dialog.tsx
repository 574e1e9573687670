import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { ToggleChips } from '#renderer/platform/design/toggle-chips.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { type NpsInvitation, validateNpsResponse } from './invitation.ts';
import { useFeedbackApi } from './use-feedback-api.ts';

interface QuestionnaireDialogProps {
  invitation: NpsInvitation;
  onClose: () => void;
}

/** Asks how satisfied the user is, with the questions of the feedback service. */
export function QuestionnaireDialog({ invitation, onClose }: QuestionnaireDialogProps) {
  const { labels, scoreOptions, reasonGroups, responseId, revision } = invitation;
  const api = useFeedbackApi();
  const [score, setScore] = useState(0);
  const [reasonOptionIds, setReasonOptionIds] = useState<string[]>([]);
  const [comment, setComment] = useState('');
  const reasons = reasonGroups.find(({ scores }) => scores.includes(score))?.options ?? [];
  const submit = useMutation({
    async mutationFn() {
      const known = reasonOptionIds.filter((id) => reasons.some((option) => option.id === id));
      const answer = { responseId, revision, score, comment, reasonOptionIds: known };
      validateNpsResponse(await api({ operation: 'npsSubmit', ...answer }), responseId);
    },
    meta: { showsFailure: true },
    onSuccess() {
      toast.success(t('questionnaire.thanks'));
      onClose();
    },
  });
  return (
    <FormDialog
      title={labels.title}
      description={labels.question}
      action={labels.submit}
      isBusy={submit.isPending}
      canSubmit={score > 0}
      error={submit.error ? failureText(submit.error) : undefined}
      onSubmit={() => submit.mutate()}
      onClose={onClose}
    >
      <RadioList
        label={labels.question}
        value={`${score}`}
        choices={scoreOptions.map((option) => ({ value: `${option.score}`, title: option.label }))}
        onChange={(value) => setScore(Number(value))}
      />
      {reasons.length > 0 && (
        <ToggleChips
          label={t('questionnaire.reasons')}
          options={reasons}
          chosen={reasonOptionIds}
          onChange={setReasonOptionIds}
        />
      )}
      <TextArea
        label={labels.comment}
        labelNote={t('questionnaire.optional')}
        maxLength={2000}
        value={comment}
        onChange={({ target }) => setComment(target.value)}
      />
    </FormDialog>
  );
}
