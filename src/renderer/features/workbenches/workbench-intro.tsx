import { useMutation } from '@tanstack/react-query';
import { FileDown } from 'lucide-react';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { errorMessage } from '#shared/errors.ts';

/** Says what workbenches are, and installs a package that somebody has given to the user. */
export default function WorkbenchIntro() {
  const { workbenches, files } = useRpc();
  const installation = useMutation({
    meta: { showsFailure: true },
    async mutationFn() {
      const { paths } = await files.selectFilesAndFolders.mutate({
        type: 'files',
        title: t('workbenchMarket.installFile'),
        multiSelect: false,
        filters: [{ name: 'ZIP', extensions: ['zip'] }],
      });
      const path = paths[0]?.path;
      if (path !== undefined) await workbenches.installFromFile.mutate({ path });
    },
    onError(error) {
      const reason = errorMessage(error);
      // Authors of workbenches need the details.
      if (/\s/.test(reason))
        toast.error(t('workbenchMarket.failure.file'), { description: reason });
      else showErrorToast(error, workbenchFailures);
    },
  });
  return (
    <PageIntro text={t('workbenchMarket.text')}>
      <Button icon={FileDown} isBusy={installation.isPending} onClick={() => installation.mutate()}>
        {t('workbenchMarket.installFile')}
      </Button>
    </PageIntro>
  );
}
