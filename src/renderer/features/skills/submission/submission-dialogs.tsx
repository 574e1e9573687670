import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { extensionFailureText } from '#renderer/platform/market/extension-failures.ts';
import { SubmissionSuccessDialog } from '#renderer/platform/market/submission-success-dialog.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import { type SubmissionTarget, useRetainedSubmissionDialog } from './retained-dialog.ts';
import { SubmissionForm, type SubmissionValues } from './submission-form.tsx';

export type { SubmissionTarget } from './retained-dialog.ts';

interface SubmissionDialogsProps {
  skill: SkillHeader & { folderName: string };
  /** The market to which the user is about to submit the skill. */
  target: SubmissionTarget | undefined;
  onTargetChange: (target: SubmissionTarget | undefined) => void;
}

/** Submits an installed skill to the organisation's market or to the public one. */
export function SubmissionDialogs({ skill, target, onTargetChange }: SubmissionDialogsProps) {
  const { skills, marketplace } = useRpc();
  const queryClient = useQueryClient();
  const { folderName } = skill;
  const [values, setValues] = useState<SubmissionValues>({
    name: toReadableName(skill.nameEn ?? skill.name),
    nameZh: skill.nameZh ?? '',
    description: skill.descriptionEn ?? skill.description,
    category: '',
  });
  const [sentTo, setSentTo] = useState<SubmissionTarget>();
  const submit = useMutation({
    meta: { showsFailure: true },
    mutationFn: async (market: SubmissionTarget) => {
      const category = values.category || undefined;
      const nameCn = values.nameZh.trim() || undefined;
      if (market === 'public') {
        const source = { kind: 'installed', folderName };
        await skills.submitSkill.mutate({ source, form: { nameCn, category } });
        return;
      }
      await marketplace.submitEnterpriseSkill.mutate({
        folderName,
        displayName: values.name.trim(),
        displayNameCn: nameCn,
        description: values.description.trim() || undefined,
        version: skill.version,
        categoryId: category,
      });
    },
    onSuccess: (_result, market) => {
      setSentTo(market);
      onTargetChange(undefined);
      const changed =
        market === 'public' ? skills.listMySubmissions : marketplace.listEnterpriseSkillSubmissions;
      return queryClient.invalidateQueries(changed.queryFilter());
    },
  });
  const modelOf = (market: SubmissionTarget) => ({
    open: target === market,
    disabled: submit.isPending,
    onOpenChange: (open: boolean): void => {
      submit.reset();
      onTargetChange(open ? market : undefined);
    },
    onSubmit: () => submit.mutate(market),
    content: values,
  });
  const dialog = useRetainedSubmissionDialog({
    enterprise: modelOf('enterprise'),
    public: modelOf('public'),
  });
  return (
    <>
      {dialog && (
        <SubmissionForm
          {...dialog}
          error={submit.error ? extensionFailureText(submit.error, 'failure.unknown') : undefined}
          onChange={setValues}
        />
      )}
      <SubmissionSuccessDialog
        open={sentTo !== undefined}
        target={sentTo}
        onClose={() => setSentTo(undefined)}
        onViewProgress={() => mainNavigation.navigate({ type: 'skills', tab: 'user' })}
      />
    </>
  );
}
