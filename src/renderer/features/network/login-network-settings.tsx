import { useSuspenseQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense } from 'react';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { NetworkDiagnosticsEntry } from './network-diagnostics-entry.tsx';
import { ProxyForm } from './proxy-form.tsx';

/** Lets somebody who cannot reach the sign-in page set a proxy. */
export default function LoginNetworkSettings({ onClose }: { onClose: () => void }) {
  return (
    <LoginNetworkSettingsDialog
      open
      onOpenChange={onClose}
      title={t('network.settings')}
      closeLabel={t('common.close')}
      content={<Settings />}
    />
  );
}

interface DialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  closeLabel: string;
  content: ReactNode;
}

function LoginNetworkSettingsDialog(props: DialogProps) {
  const { open, onOpenChange, title, closeLabel, content } = props;
  return (
    <Dialog
      isOpen={open}
      onClose={() => onOpenChange(false)}
      title={title}
      closeLabel={closeLabel}
      width="wide"
    >
      <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>{content}</Suspense>
    </Dialog>
  );
}

function Settings() {
  const stored = useSuspenseQuery(usePageServices().openRpc.settings.getProxy.queryOptions()).data;
  return (
    <>
      <ProxyForm stored={stored} />
      <SettingsGroup>
        <NetworkDiagnosticsEntry compact />
      </SettingsGroup>
    </>
  );
}
