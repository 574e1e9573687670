import { useMutation, useQuery } from '@tanstack/react-query';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { extensionFailureText } from '#renderer/platform/market/extension-failures.ts';
import { InstallPreviewDialog } from '#renderer/platform/market/install-preview-dialog.tsx';
import { SharedPackageLoading } from '#renderer/platform/market/shared-package-loading.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import { useRefreshSkills } from '../use-skill-changes.ts';

interface SharedSkillDialogProps {
  shareId: string;
  enterpriseInstallToken?: string;
  onInstalled: (folderName: string) => void;
  onClose: () => void;
}

/** Shows a skill that somebody has shared, and installs it if the user agrees. */
export function SharedSkillDialog(props: SharedSkillDialogProps) {
  const { shareId, enterpriseInstallToken, onInstalled, onClose } = props;
  const { skills } = useRpc();
  const localized = useLocalized();
  const refresh = useRefreshSkills();
  // Each preview is valid for one attempt, so an earlier one is never shown again.
  const preview = useQuery({
    queryKey: ['shared-skill', shareId],
    queryFn: () => skills.previewSharedSkill.mutate({ shareId }),
    gcTime: 0,
    staleTime: Infinity,
  });
  const { folderName = '', previewToken = '' } = preview.data ?? {};
  const conflict = useQuery({
    ...skills.checkSkillConflict.queryOptions({ folderName, shareId, enterpriseInstallToken }),
    enabled: preview.isSuccess,
    gcTime: 0,
  });
  const install = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => skills.installSharedSkill.mutate({ shareId, previewToken }),
    onSuccess: async (installed) => {
      await refresh();
      onInstalled(installed.folderName);
    },
    // The preview is used up.
    onError: () => preview.refetch(),
  });
  if (!preview.data) return <SharedPackageLoading error={preview.error} onClose={onClose} />;
  const { name, nameCn, description, descriptionCn, version, author } = preview.data;
  const isNameTaken = conflict.data && conflict.data.type !== 'no_conflict';
  return (
    <InstallPreviewDialog
      title={t('skills.shared.title', { name: localized(toReadableName(name), nameCn) })}
      description={localized(description, descriptionCn)}
      facts={[
        author && t('skills.detail.author', { author }),
        version && t('skills.detail.version', { version }),
      ]}
      warning={t('skills.shared.trust')}
      isBusy={install.isPending}
      error={
        install.error ? extensionFailureText(install.error, 'skills.installFailed') : undefined
      }
      onInstall={() => install.mutate()}
      onClose={onClose}
    >
      {isNameTaken && <Notice tone="info">{t('skills.shared.nameTaken')}</Notice>}
    </InstallPreviewDialog>
  );
}
