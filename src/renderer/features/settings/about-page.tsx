import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { GpuAccelerationRow } from './gpu-acceleration-row.tsx';
import { LicenceDialog } from './licence-dialog.tsx';

export default function AboutPage() {
  const { app } = usePageServices().openRpc;
  const [isLicenceShown, setIsLicenceShown] = useState(false);
  const info = useSuspenseQuery(app.info.queryOptions()).data;
  const { version, language, nodeVersion, dataFolder, logsFolder } = info;
  const name = getLocalizedDisplayName([language]);
  const [, chromiumVersion = '?'] = /Chrome\/([\d.]+)/.exec(navigator.userAgent) ?? [];
  const parts = `Chromium ${chromiumVersion}, Node ${nodeVersion}`;
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={`${name} · ${t('settings.about.version', { version })}`} text={parts}>
          <CopyButton
            label={t('settings.about.copyVersions')}
            text={() => `${name} ${version}, ${parts}`}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup>
        <FolderRow title={t('settings.about.data')} path={dataFolder} folder="data" />
        <FolderRow title={t('settings.about.logs')} path={logsFolder} folder="logs" />
      </SettingsGroup>
      <SettingsGroup>
        <SettingsRow title={t('settings.about.licences')} text={t('settings.about.licences.text')}>
          <Button onClick={() => setIsLicenceShown(true)}>{t('settings.about.show')}</Button>
        </SettingsRow>
      </SettingsGroup>
      {/* Only Windows lets the application decide. */}
      {/^win/i.test(navigator.platform) && (
        <SettingsGroup>
          <GpuAccelerationRow />
        </SettingsGroup>
      )}
      {isLicenceShown && <LicenceDialog onClose={() => setIsLicenceShown(false)} />}
    </>
  );
}

function FolderRow(props: { title: string; path: string; folder: 'data' | 'logs' }) {
  const { title, path, folder } = props;
  const { app } = usePageServices().openRpc;
  const open = useMutation({
    ...app.openFolder.mutationOptions(),
    meta: { showsFailure: true },
    onError: () => showErrorToast(new Error('FOLDER_NOT_OPENED'), folderFailure),
  });
  return (
    <div className="flex items-center gap-2 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <p>{title}</p>
        <p className="selectable text-small break-all text-muted">{path}</p>
      </div>
      <CopyButton text={() => path} />
      <Button
        aria-label={t(folder === 'data' ? 'settings.about.openData' : 'settings.about.openLogs')}
        isBusy={open.isPending}
        onClick={() => open.mutate({ folder })}
      >
        {t('settings.about.open')}
      </Button>
    </div>
  );
}

const folderFailure = { FOLDER_NOT_OPENED: 'settings.about.folderFailed' } as const;
