import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { extensionFailureText } from '#renderer/platform/market/extension-failures.ts';
import { SubmissionSuccessDialog } from '#renderer/platform/market/submission-success-dialog.tsx';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';

/** Submits an installed plugin to the organisation's market. */
export function useSubmitPlugin(plugin: UnifiedPlugin, name: string) {
  const [step, setStep] = useState<'form' | 'sent'>();
  const close = (): void => setStep(undefined);
  const dialog = (
    <>
      {step === 'form' && (
        <SubmitForm plugin={plugin} name={name} onClose={close} onSent={() => setStep('sent')} />
      )}
      <SubmissionSuccessDialog open={step === 'sent'} onClose={close} />
    </>
  );
  return { open: () => setStep('form'), dialog };
}

interface SubmitFormProps {
  plugin: UnifiedPlugin;
  name: string;
  onSent: () => void;
  onClose: () => void;
}

function SubmitForm({ plugin, name, onSent, onClose }: SubmitFormProps) {
  const { marketplace } = useRpc();
  const [displayName, setDisplayName] = useState(name);
  const [description, setDescription] = useState(plugin.description);
  const [isChecked, setIsChecked] = useState(false);
  const submit = useMutation({
    ...marketplace.submitEnterprisePlugin.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: onSent,
  });
  return (
    <FormDialog
      title={t('extensions.submit.team.title', { name })}
      description={t('extensions.submit.team.text')}
      action={t('extensions.submit.action')}
      isBusy={submit.isPending}
      error={submit.error ? extensionFailureText(submit.error, 'failure.unknown') : undefined}
      onClose={onClose}
      onSubmit={() => {
        setIsChecked(true);
        if (!displayName.trim()) return;
        submit.mutate({
          folderName: plugin.folderName,
          displayName,
          description: description.trim() || undefined,
          version: plugin.version,
        });
      }}
    >
      <TextField
        label={t('extensions.submit.name')}
        error={isChecked && !displayName.trim() ? t('extensions.submit.missing') : undefined}
        value={displayName}
        onChange={({ target }) => setDisplayName(target.value)}
      />
      <TextArea
        label={t('extensions.submit.description')}
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
    </FormDialog>
  );
}
