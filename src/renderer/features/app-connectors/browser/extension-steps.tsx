import { useMutation, useQuery } from '@tanstack/react-query';
import { Folder } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopiedValue, Step, Steps } from '#renderer/platform/design/steps.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Chrome, Edge and Chromium all know this address. No page may link to it. */
const extensionsPage = 'chrome://extensions';

/** Explains how the user adds the extension to the browser. */
export function ExtensionSteps({ folder }: { folder: string }) {
  const { extensionRelay, mcp } = useRpc();
  const browser = useQuery(mcp.getRecommendedBrowser.queryOptions()).data?.name;
  const reveal = useMutation({
    ...extensionRelay.revealExtension.mutationOptions(),
    onSuccess(result) {
      if (!result.success) toast.error(t('browserRelay.folderMissing'));
    },
  });
  return (
    <div className="px-4 py-4">
      <h4 className="mb-3 font-medium">{t('browserRelay.steps')}</h4>
      <Steps>
        <Step
          text={browser ? t('browserRelay.step.pageIn', { browser }) : t('browserRelay.step.page')}
        >
          <CopiedValue values={[extensionsPage]} label={t('browserRelay.copyAddress')} />
        </Step>
        <Step text={t('browserRelay.step.folder')}>
          <CopiedValue values={[folder]} label={t('browserRelay.copyFolder')} />
          <Button size="small" icon={Folder} onClick={() => reveal.mutate()}>
            {t('browserRelay.showFolder')}
          </Button>
        </Step>
        <Step text={t('browserRelay.step.connect')} />
      </Steps>
    </div>
  );
}
