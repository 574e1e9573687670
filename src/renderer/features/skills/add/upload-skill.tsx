import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  extensionFailureText,
  showExtensionFailure,
} from '#renderer/platform/market/extension-failures.ts';
import { useMarketTracking } from '#renderer/platform/market/tracking.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import type { SkillUploadResult, UploadDecision } from '#shared/extension-market/skill-records.ts';
import { SKILL_SCREEN_EVENTS } from '#shared/tracking-events/markets.ts';
import { useRefreshSkills } from '../use-skill-changes.ts';

type PendingDecision = Exclude<SkillUploadResult, { success: true }>;

/**
 * Installs a skill from disk. `dialog` asks for what the package lacks, or whether it may replace an installed
 * skill.
 */
export function useUploadSkill(onInstalled: (folderName: string) => void) {
  const { skills } = useRpc();
  const refresh = useRefreshSkills();
  const track = useMarketTracking();
  const [pending, setPending] = useState<PendingDecision>();

  const accept = (result: SkillUploadResult | null): void => {
    if (!result) return;
    void refresh();
    if (!result.success) {
      setPending(result);
      return;
    }
    setPending(undefined);
    const { folderName, name } = result;
    if (folderName && name) onInstalled(folderName);
    else toast.success(t('skills.upload.success', { name }));
    track({
      event_type: SKILL_SCREEN_EVENTS.UPLOAD,
      folder_name: folderName,
      skill_name: name,
      success: true,
      source: 'skills_page',
    });
  };
  const onError = (error: Error): void => showExtensionFailure(error, 'skills.installFailed');
  const meta = { showsFailure: true };
  const choose = useMutation({
    ...skills.uploadSkill.mutationOptions(),
    meta,
    onSuccess: accept,
    onError,
  });
  const complete = useMutation({
    ...skills.completeUpload.mutationOptions(),
    meta,
    onSuccess: accept,
    onError: (error) => {
      // The form shows its own failures.
      if (pending && 'requireOverwrite' in pending) onError(error);
    },
  });
  const discard = (): void => {
    if (pending) skills.discardUpload.mutate({ tempDir: pending.tempDir }).catch(() => {});
    setPending(undefined);
  };
  const dialog = pending && (
    <DecisionDialog
      key={pending.tempDir}
      pending={pending}
      isBusy={complete.isPending}
      error={
        complete.error ? extensionFailureText(complete.error, 'skills.installFailed') : undefined
      }
      onDecide={(decision) => complete.mutate({ tempDir: pending.tempDir, ...decision })}
      onDiscard={discard}
    />
  );
  return {
    upload: (kind: 'file' | 'folder') => choose.mutate({ kind }),
    isUploading: choose.isPending,
    dialog,
  };
}

interface DecisionDialogProps {
  pending: PendingDecision;
  isBusy: boolean;
  error?: string;
  onDecide: (decision: Omit<UploadDecision, 'tempDir'>) => void;
  onDiscard: () => void;
}

function DecisionDialog({ pending, onDecide, onDiscard, ...state }: DecisionDialogProps) {
  if ('requireOverwrite' in pending) {
    return (
      <ConfirmDialog
        question={{
          title: t('skills.upload.overwrite.title', { name: toReadableName(pending.skillName) }),
          text: t('skills.upload.overwrite.text'),
          action: t('skills.upload.overwrite'),
          isBusy: state.isBusy,
          answer: (isAgreed) => (isAgreed ? onDecide({ overwrite: true }) : onDiscard()),
        }}
      />
    );
  }
  return <ConfigurationDialog pending={pending} {...{ onDecide, onDiscard }} {...state} />;
}

function ConfigurationDialog(
  props: DecisionDialogProps & { pending: Extract<PendingDecision, { requireConfig: true }> },
) {
  const { configReason, parsedMetadata } = props.pending;
  const [name, setName] = useState(parsedMetadata.name);
  const [description, setDescription] = useState(parsedMetadata.description);
  const [isChecked, setIsChecked] = useState(false);
  const missing = (text: string) =>
    isChecked && !text.trim() ? t('skills.upload.missing') : undefined;
  return (
    <FormDialog
      title={t('skills.upload.config.title')}
      description={t(`skills.upload.reason.${configReason}`)}
      action={t('market.install')}
      isBusy={props.isBusy}
      error={props.error}
      onClose={props.onDiscard}
      onSubmit={() => {
        setIsChecked(true);
        if (name.trim() && description.trim()) props.onDecide({ name, description });
      }}
    >
      <TextField
        label={t('skills.upload.name')}
        maxLength={64}
        error={missing(name)}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextArea
        label={t('skills.upload.description')}
        maxLength={1024}
        error={missing(description)}
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
    </FormDialog>
  );
}
