import { useMutation } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { extensionFailureText } from '#renderer/platform/market/extension-failures.ts';
import { InstallPreviewDialog } from '#renderer/platform/market/install-preview-dialog.tsx';
import type { SelectedPluginPackage } from '#shared/extension-market/plugin-records.ts';
import { describeContents } from '../detail/describe-contents.ts';
import { PluginPrograms } from '../detail/plugin-programs.tsx';
import { useRefreshPlugins } from '../use-plugins.ts';
import { usePluginInstallErrorNotice } from './install-error-notice.tsx';

interface ChosenPluginDialogProps {
  chosen: SelectedPluginPackage;
  onInstalled: (folderName: string) => void;
  onClose: () => void;
}

/** Shows what is in a package, and installs exactly that if the user agrees. */
export function ChosenPluginDialog({ chosen, onInstalled, onClose }: ChosenPluginDialogProps) {
  const { plugins } = useRpc();
  const refresh = useRefreshPlugins();
  const { showInstallError, dialog } = usePluginInstallErrorNotice();
  const { selectionId, name, version, description, isInstalled, sharerName, programs } = chosen;
  const install = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => plugins.installSelectedPackage.mutate({ selectionId, replace: isInstalled }),
    onError: showInstallError,
    onSuccess: async ({ folderName }) => {
      await refresh();
      onInstalled(folderName);
    },
  });
  const close = (): void => {
    plugins.discardSelectedPackage.mutate({ selectionId }).catch(() => {});
    onClose();
  };
  return (
    <>
      <InstallPreviewDialog
        title={t('plugins.install.title', { name })}
        description={description}
        facts={[
          sharerName && t('skills.detail.author', { author: sharerName }),
          version && t('skills.detail.version', { version }),
          describeContents(chosen),
        ]}
        warning={t('plugins.install.trust')}
        replaces={isInstalled ? t('plugins.install.replaces') : undefined}
        isBusy={install.isPending}
        error={
          install.error
            ? extensionFailureText(install.error, 'skills.enterpriseMarket.installErrors.unknown')
            : undefined
        }
        onInstall={() => install.mutate()}
        onClose={close}
      >
        {programs.length > 0 && (
          <section className="mb-3">
            <h3 className="mb-2 font-medium">{t('plugins.programs')}</h3>
            <PluginPrograms programs={programs} />
          </section>
        )}
      </InstallPreviewDialog>
      {dialog}
    </>
  );
}
