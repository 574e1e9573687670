import { useQuery } from '@tanstack/react-query';
import { Status } from '#renderer/platform/design/status.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Says which route requests really take, which in the "system" mode the setting alone does not tell. */
export function ProxyStatus() {
  const { data, isFetching } = useQuery(
    usePageServices().openRpc.network.getProxyStatus.queryOptions(),
  );
  return (
    <div className="space-y-1 px-4 py-3">
      <div role="status">
        {isFetching ? (
          <Status tone="busy">{t('networkDiagnostics.statusChecking')}</Status>
        ) : (
          data && <Route {...data} />
        )}
      </div>
      <p className="text-small text-muted">{t('network.proxy.restartNote')}</p>
    </div>
  );
}

function Route({ proxy, hasFailed }: { proxy?: string; hasFailed: boolean }) {
  if (hasFailed && proxy) return <Status tone="error">{t('network.proxy.unusable')}</Status>;
  if (hasFailed) return <Status tone="warning">{t('network.proxy.systemDown')}</Status>;
  if (proxy) return <Status tone="ok">{t('network.proxy.inUse', { proxy })}</Status>;
  return <Status tone="off">{t('network.proxy.direct')}</Status>;
}
