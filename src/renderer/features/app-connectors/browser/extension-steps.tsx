import { useMutation } from '@tanstack/react-query';
import { Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Chrome, Edge and Chromium all know this address. No page may link to it. */
const extensionsPage = 'chrome://extensions';

/** Explains how the user adds the extension to the browser. */
export function ExtensionSteps({ folder }: { folder: string }) {
  const { extensionRelay } = useRpc();
  const reveal = useMutation({
    ...extensionRelay.revealExtension.mutationOptions(),
    onSuccess(result) {
      if (!result.success) toast.error(t('browserRelay.folderMissing'));
    },
  });
  return (
    <div className="px-4 py-4">
      <h4 className="mb-3 font-medium">{t('browserRelay.steps')}</h4>
      <ol className="flex flex-col gap-4">
        <Step number={1} text={t('browserRelay.step.page')}>
          <Value text={extensionsPage} copyLabel={t('browserRelay.copyAddress')} />
        </Step>
        <Step number={2} text={t('browserRelay.step.folder')}>
          <Value text={folder} copyLabel={t('browserRelay.copyFolder')} />
          <Button size="small" icon={Folder} onClick={() => reveal.mutate()}>
            {t('browserRelay.showFolder')}
          </Button>
        </Step>
        <Step number={3} text={t('browserRelay.step.connect')} />
      </ol>
    </div>
  );
}

function Step({ number, text, children }: { number: number; text: string; children?: ReactNode }) {
  return (
    <li className="flex gap-3">
      <span
        aria-hidden
        className="flex size-6 shrink-0 items-center justify-center rounded-full bg-sunken text-small font-medium"
      >
        {number}
      </span>
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2 pt-0.5">
        <p className="max-w-prose">{text}</p>
        {children}
      </div>
    </li>
  );
}

function Value({ text, copyLabel }: { text: string; copyLabel: string }) {
  return (
    <span className="flex max-w-full items-center gap-1">
      <code className="min-w-0 rounded bg-sunken px-2 py-1 text-small break-all">{text}</code>
      <CopyButton text={() => text} label={copyLabel} />
    </span>
  );
}
