import { useQuery } from '@tanstack/react-query';
import { use } from 'react';
import { Button } from '../design/button.tsx';
import { Dialog } from '../design/dialog.tsx';
import { ErrorState } from '../design/states.tsx';
import { Status } from '../design/status.tsx';
import { PageSessionContext, usePageServices } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { buildNetworkDiagnosticItems } from './check-items.ts';
import { TechnicalChecksPanel } from './technical-checks.tsx';

/** Checks the connection to each service. Before sign-in, the servers of the user's own models are not known. */
export function NetworkCheckDialog({ onClose }: { onClose: () => void }) {
  const { openRpc } = usePageServices();
  const session = use(PageSessionContext);
  const options = session
    ? session.rpc.network.runProbe.queryOptions()
    : openRpc.network.probeServices.queryOptions();
  // A result is never reused: each opening checks again.
  const { data, error, isFetching, refetch } = useQuery({ ...options, gcTime: 0, retry: false });
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('networkDiagnostics.entryTitle')}
      width="wide"
      footer={
        <Button isBusy={isFetching} onClick={() => void refetch()}>
          {t('networkDiagnostics.again')}
        </Button>
      }
    >
      <div aria-live="polite" className="space-y-3">
        {isFetching && <Status tone="busy">{t('networkDiagnostics.statusChecking')}</Status>}
        {!isFetching && error && <ErrorState error={error} />}
        {!isFetching &&
          data &&
          buildNetworkDiagnosticItems(data).map((item) => (
            <TechnicalChecksPanel key={item.id} item={item} />
          ))}
      </div>
    </Dialog>
  );
}
