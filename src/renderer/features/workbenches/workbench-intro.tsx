import { useMutation } from '@tanstack/react-query';
import { FileDown } from 'lucide-react';
import { useState } from 'react';
import { describeWorkbenchAccess } from '#renderer/platform/app-targets/workbench-access.ts';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { InstallPreviewDialog } from '#renderer/platform/market/install-preview-dialog.tsx';
import { errorMessage } from '#shared/errors.ts';
import type { WorkbenchFile } from '#shared/workbenches/records.ts';

interface ChosenFile extends WorkbenchFile {
  path: string;
}

/** Says what workbenches are, and installs a package that somebody has given to the user. */
export default function WorkbenchIntro() {
  const { workbenches, files } = useRpc();
  const [chosen, setChosen] = useState<ChosenFile>();
  const selection = useMutation({
    meta: { showsFailure: true },
    async mutationFn() {
      const { paths } = await files.selectFilesAndFolders.mutate({
        type: 'files',
        title: t('workbenchMarket.installFile'),
        multiSelect: false,
        filters: [{ name: 'ZIP', extensions: ['zip'] }],
      });
      const path = paths[0]?.path;
      if (path === undefined) return;
      setChosen({ ...(await workbenches.inspectFile.mutate({ path })), path });
    },
    onError: showFailure,
  });
  return (
    <PageIntro text={t('workbenchMarket.text')}>
      <Button icon={FileDown} isBusy={selection.isPending} onClick={() => selection.mutate()}>
        {t('workbenchMarket.installFile')}
      </Button>
      {chosen && <FileDialog chosen={chosen} onClose={() => setChosen(undefined)} />}
    </PageIntro>
  );
}

function FileDialog({ chosen, onClose }: { chosen: ChosenFile; onClose: () => void }) {
  const { workbenches } = useRpc();
  const localized = useLocalized();
  const { path, access, version, installedVersion, installedName = '' } = chosen;
  const installation = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => workbenches.installFromFile.mutate({ path, access }),
    onError: showFailure,
    onSettled: onClose,
  });
  return (
    <InstallPreviewDialog
      title={t('workbenchMarket.file.title', { name: localized(chosen.name, chosen.nameZh) })}
      description={localized(chosen.description ?? '', chosen.descriptionZh)}
      facts={[version && t('workbenchMarket.version', { version })]}
      warning={t('workbenchMarket.file.trust')}
      replaces={
        installedVersion &&
        t('workbenchMarket.file.replaces', { name: installedName, version: installedVersion })
      }
      isBusy={installation.isPending}
      onInstall={() => installation.mutate()}
      onClose={onClose}
    >
      {describeWorkbenchAccess(access).map((text) => (
        <p key={text} className="mb-3 break-words">
          {text}
        </p>
      ))}
    </InstallPreviewDialog>
  );
}

function showFailure(error: unknown): void {
  const reason = errorMessage(error);
  // Authors of workbenches need the details.
  if (/\s/.test(reason)) toast.error(t('workbenchMarket.failure.file'), { description: reason });
  else showErrorToast(error, workbenchFailures);
}
