import { useMutation, useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { extensionFailureText } from '#renderer/platform/market/extension-failures.ts';
import { InstallPreviewDialog } from '#renderer/platform/market/install-preview-dialog.tsx';
import { SharedPackageLoading } from '#renderer/platform/market/shared-package-loading.tsx';
import { describeContents } from '../detail/describe-contents.ts';
import { useInstalledPlugins, useRefreshPlugins } from '../use-plugins.ts';

interface SharedPluginDialogProps {
  shareId: string;
  onInstalled: (folderName: string) => void;
  onClose: () => void;
}

/** Shows a plugin that somebody has shared, and installs it if the user agrees. */
export function SharedPluginDialog({ shareId, onInstalled, onClose }: SharedPluginDialogProps) {
  const { plugins } = useRpc();
  const refresh = useRefreshPlugins();
  const installed = useInstalledPlugins();
  const preview = useQuery({
    ...plugins.previewSharedPlugin.queryOptions({ shareId }),
    gcTime: 0,
  });
  const isInstalled = installed.some(({ folderName }) => folderName === preview.data?.folderName);
  const install = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => plugins.installSharedPlugin.mutate({ shareId, replace: isInstalled }),
    onSuccess: async ({ folderName }) => {
      await refresh();
      onInstalled(folderName);
    },
  });
  if (!preview.data) return <SharedPackageLoading error={preview.error} onClose={onClose} />;
  const { pluginName, description, version, sharerName, skills, commands, connectors } =
    preview.data;
  return (
    <InstallPreviewDialog
      title={t('plugins.install.title', { name: pluginName })}
      description={description}
      facts={[
        sharerName && t('skills.detail.author', { author: sharerName }),
        version && t('skills.detail.version', { version }),
        describeContents({
          skillCount: skills.length,
          commandCount: commands.length,
          connectorCount: connectors.length,
        }),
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
      onClose={onClose}
    />
  );
}
