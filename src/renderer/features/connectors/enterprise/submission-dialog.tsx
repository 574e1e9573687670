import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import {
  classifyConnectorSubmissionError,
  readSubmissionErrorDetails,
} from './submission-error.ts';

interface SubmissionDialogProps {
  connector: ConnectorState;
  onSubmitted: () => void;
  onClose: () => void;
}

/** Offers one of the user's connectors to everyone in their organisation. Its keys are not sent. */
export function SubmissionDialog({ connector, onSubmitted, onClose }: SubmissionDialogProps) {
  const { marketplace } = useRpc();
  const [displayName, setDisplayName] = useState(connector.displayName);
  const [description, setDescription] = useState(connector.description ?? '');
  const [isChecked, setIsChecked] = useState(false);
  const submission = useMutation({
    ...marketplace.submitEnterpriseConnector.mutationOptions(),
    meta: { showsFailure: true },
  });
  const submit = (): void => {
    setIsChecked(true);
    if (!displayName.trim()) return;
    submission.mutate(
      { serverName: connector.name, displayName, description },
      { onSuccess: onSubmitted },
    );
  };
  return (
    <FormDialog
      title={t('connector.enterpriseSubmission.title', { name: connector.displayName })}
      description={t('connector.enterpriseSubmission.text')}
      action={t('connector.enterpriseSubmission.submit')}
      isBusy={submission.isPending}
      error={submission.error ? submissionFailureText(submission.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('connectors.form.name')}
        value={displayName}
        error={isChecked && !displayName.trim() ? t('connectors.form.nameMissing') : undefined}
        onChange={({ target }) => setDisplayName(target.value)}
      />
      <TextArea
        label={t('connector.enterpriseSubmission.description')}
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
    </FormDialog>
  );
}

function submissionFailureText(error: unknown): string {
  const failure = classifyConnectorSubmissionError(readSubmissionErrorDetails(error));
  if (failure.kind === 'serverDetail') return failure.message;
  return t(`connector.enterpriseSubmission.${failure.kind === 'known' ? failure.error : 'failed'}`);
}

/** Returns the dialog that confirms a submission, and the function that shows it. */
export function useConnectorSubmissionSuccessDialog(): { dialog: ReactNode; show: () => void } {
  const [isOpen, setIsOpen] = useState(false);
  const close = (): void => setIsOpen(false);
  const dialog = (
    <Dialog
      isOpen={isOpen}
      onClose={close}
      title={t('connector.enterpriseSubmission.successDialog.title')}
      description={t('connector.enterpriseSubmission.successDialog.description')}
      footer={
        <Button kind="primary" onClick={close}>
          {t('connector.enterpriseSubmission.successDialog.acknowledge')}
        </Button>
      }
    />
  );
  return { dialog, show: () => setIsOpen(true) };
}
