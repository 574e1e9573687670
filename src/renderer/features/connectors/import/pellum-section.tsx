import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';
import { PellumImport, type PellumActivation, pellumActivationSchema } from './pellum-import.ts';

/** The answer belongs to the identity that asked, because the page's queries are kept for each identity. */
export function usePellumEligibility(enabled: boolean) {
  const { mcp } = useRpc();
  const { data, isError, refetch } = useQuery({
    ...mcp.getTambloPellumEligibility.queryOptions(),
    enabled,
    retry: false,
  });
  const activation = data?.isExistingPellumUser
    ? pellumActivationSchema.safeParse(data.activation).data
    : undefined;
  return { activation, isError, retry: () => void refetch() };
}

/** Offers the connectors that the user has in the messaging product's AI hub. Others see nothing. */
export function PellumSection({ installedNames }: { installedNames: readonly string[] }) {
  const { activation, isError, retry } = usePellumEligibility(true);
  if (isError) {
    return (
      <div className="mt-8">
        <Notice tone="info" action={<Button onClick={retry}>{t('common.retry')}</Button>}>
          {t('connector.pellum.unavailable')}
        </Notice>
      </div>
    );
  }
  const offered = activation?.connectors.filter(
    ({ serverName }) => !installedNames.includes(serverName),
  );
  return offered && offered.length > 0 ? <PellumList offered={offered} /> : null;
}

function PellumList({ offered }: { offered: PellumActivation['connectors'] }) {
  const { mcp } = useRpc();
  const queryClient = useQueryClient();
  const [pending, setPending] = useState<readonly string[]>([]);
  const [imports] = useState(
    () =>
      new PellumImport({
        prepareCandidate: async (serverName, isRefreshed) => {
          const eligibility = await queryClient.fetchQuery({
            ...mcp.getTambloPellumEligibility.queryOptions(),
            staleTime: isRefreshed ? 0 : Infinity,
          });
          const { connectors } = pellumActivationSchema.parse(eligibility.activation);
          const candidate = connectors.find((connector) => connector.serverName === serverName);
          if (!candidate) throw new Error('The connector is no longer offered');
          return candidate;
        },
        startImport: (candidate) => mcp.startTambloPellumImport.mutate(candidate),
        refetchConnectors: () => refreshConnectorMarkets(queryClient, mcp),
        showFailure: () => toast.error(t('connector.pellum.addFailed')),
        onPendingChanged: setPending,
      }),
  );
  return (
    <div className="mt-8">
      <List label={t('connector.pellum.title')}>
        {offered.map(({ serverName, displayName = serverName }) => (
          <ListRow key={serverName} title={displayName}>
            <Button
              size="small"
              isBusy={pending.includes(serverName)}
              onClick={() => void imports.addPellumConnector(serverName)}
            >
              {t('connector.pellum.add')}
            </Button>
          </ListRow>
        ))}
      </List>
    </div>
  );
}
