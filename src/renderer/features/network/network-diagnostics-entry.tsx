import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { ProbeReport } from './probe-report.tsx';

export function NetworkDiagnosticsEntry({ compact = false }: { compact?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingsRow
      title={t('networkDiagnostics.entryTitle')}
      text={compact ? undefined : t('networkDiagnostics.entryDescription')}
    >
      <Button onClick={() => setIsOpen(true)}>{t('networkDiagnostics.entryButton')}</Button>
      {isOpen && <NetworkDiagnosticsDialog onClose={() => setIsOpen(false)} />}
    </SettingsRow>
  );
}

function NetworkDiagnosticsDialog({ onClose }: { onClose: () => void }) {
  // A result is never reused: each opening checks again.
  const probe = useQuery({ ...useRpc().network.runProbe.queryOptions(), gcTime: 0, retry: false });
  const { data, error, isFetching } = probe;
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('networkDiagnostics.entryTitle')}
      width="wide"
      footer={
        <Button isBusy={isFetching} onClick={() => void probe.refetch()}>
          {t('networkDiagnostics.again')}
        </Button>
      }
    >
      <div aria-live="polite">
        {isFetching && <Status tone="busy">{t('networkDiagnostics.statusChecking')}</Status>}
        {!isFetching && (error ? <ErrorState error={error} /> : data && <ProbeReport {...data} />)}
      </div>
    </Dialog>
  );
}
