import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useSetAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { maxFeedbackDescriptionLength } from '#shared/diagnostics/feedback.ts';
import { useFeedbackRpc, useStaysHere } from './delivery-context.ts';
import { type FeedbackDialogState, isFeedbackFollowedAtom } from './dialog-state.ts';
import type { FeedbackDraft } from './feedback-draft.ts';
import { PackageReader } from './package-reader.tsx';
import { ScreenshotPicker } from './screenshot-picker.tsx';
import { announceSubmission, describeSubmissionFailure } from './submission-result.ts';

interface FeedbackFormProps {
  category: 'problem' | 'idea';
  opened: FeedbackDialogState;
  draft: FeedbackDraft;
  onClose: () => void;
}

export function FeedbackForm({ category, opened, draft, onClose }: FeedbackFormProps) {
  const isProblem = category === 'problem';
  const { chatId, screenshot } = opened;
  const [description, setDescription] = useState(opened.description ?? '');
  const [isChecked, setIsChecked] = useState(false);
  // An idea says nothing about what is on the screen.
  const [screenshots, setScreenshots] = useState(isProblem && screenshot ? [screenshot] : []);
  const [withPackage, setWithPackage] = useState(isProblem);
  const [isReading, setIsReading] = useState(false);
  const { conversation, sessionId } = useConversation(chatId);
  const collect = useMutation({
    mutationFn: () => draft.collectPackage(conversation),
    onSuccess: () => setIsReading(true),
  });
  const submit = useSubmission({ category, draft, onDone: onClose });
  const staysHere = useStaysHere();
  const isBlank = description.trim() === '';

  const send = (): void => {
    setIsChecked(true);
    if (isBlank || submit.isPending) return;
    submit.mutate({ description, screenshots, withPackage, conversation, sessionId });
  };
  return (
    <FormDialog
      title={t(`feedback.category.${category}`)}
      action={t(staysHere ? 'feedback.save' : 'feedback.send')}
      isBusy={submit.isPending}
      error={describeSubmissionFailure(submit)}
      onSubmit={send}
      onClose={onClose}
    >
      {staysHere && <Notice tone="info">{t('feedback.staysHere')}</Notice>}
      <TextArea
        label={t(`feedback.description.${category}`)}
        rows={5}
        autoFocus
        maxLength={maxFeedbackDescriptionLength}
        value={description}
        error={isChecked && isBlank ? t('feedback.description.required') : undefined}
        onChange={({ target }) => setDescription(target.value)}
      />
      <ScreenshotPicker pictures={screenshots} onChange={setScreenshots} />
      <Card className="divide-y divide-line">
        <SettingsRow
          title={t('feedback.package')}
          text={t(chatId ? 'feedback.package.text' : 'feedback.package.textWithoutTask')}
        >
          <Switch label={t('feedback.package')} isOn={withPackage} onChange={setWithPackage} />
        </SettingsRow>
        {withPackage && (
          <div className="px-4 py-2">
            <Button size="small" isBusy={collect.isPending} onClick={() => collect.mutate()}>
              {t('feedback.package.read')}
            </Button>
          </div>
        )}
      </Card>
      {isReading && collect.data && (
        <PackageReader collected={collect.data} onClose={() => setIsReading(false)} />
      )}
    </FormDialog>
  );
}

/** Finds the conversation of the task that was shown, whose records the diagnostic data includes. */
function useConversation(chatId: string | undefined) {
  const { auth } = useFeedbackRpc();
  const { data } = useQuery({
    ...auth.feedbackPageContext.queryOptions({ chatId: chatId ?? '' }),
    enabled: chatId !== undefined,
  });
  const { subChatId, sessionId } = data ?? {};
  return {
    conversation: chatId && subChatId ? { chatId, subChatId } : undefined,
    sessionId: sessionId ?? undefined,
  };
}

interface Submission extends ReturnType<typeof useConversation> {
  description: string;
  screenshots: string[];
  withPackage: boolean;
}

function useSubmission({
  category,
  draft,
  onDone,
}: Pick<FeedbackFormProps, 'category' | 'draft'> & { onDone: () => void }) {
  const { auth } = useFeedbackRpc();
  const queryClient = useQueryClient();
  const follow = useSetAtom(isFeedbackFollowedAtom);
  return useMutation({
    async mutationFn({ description, screenshots, sessionId, ...options }: Submission) {
      // Whoever helps can do without these facts.
      const identity = await auth.feedbackIdentityFields.query({ sessionId }).catch(() => ({}));
      const facts = { category, ...identity };
      return draft.submit({ description, screenshots, facts }, options);
    },
    meta: { showsFailure: true },
    onSuccess(result) {
      if (!result.success) return;
      follow(true);
      void queryClient.invalidateQueries(auth.feedbackDeliveries.queryFilter());
      announceSubmission(result);
      onDone();
    },
  });
}
