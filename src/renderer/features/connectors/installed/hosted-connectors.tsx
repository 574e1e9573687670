import { useMutation, useQueryClient } from '@tanstack/react-query';
import { AppWindow } from 'lucide-react';
import { useState } from 'react';
import { CardGrid } from '#renderer/platform/design/card.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { MarketDetailDialog } from '../market/market-detail-dialog.tsx';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';
import {
  buildInstalledMarketConnectorCard,
  type ConnectorCardItem,
} from './market-connector-cards.ts';
import { useHostedConnectors } from './use-hosted-connectors.ts';

/** Lists the installed applications of the hosted provider, which run outside this computer. */
export function HostedConnectors({ query }: { query: string }) {
  const { mcp } = useRpc();
  const queryClient = useQueryClient();
  const localized = useLocalized();
  const [openedId, setOpenedId] = useState<string>();
  const connectors = useHostedConnectors(query);
  const setEnabled = useMutation({
    ...mcp.setComposioConnectorEnabled.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(connectorFailureText(error)),
    onSettled: () => refreshConnectorMarkets(queryClient, mcp),
  });
  const cards: ConnectorCardItem[] = [];
  for (const view of connectors) {
    const { id, installId, connectionStatus, name } = view;
    buildInstalledMarketConnectorCard(
      cards,
      {
        id,
        name,
        description: localized(view.description, view.descriptionCn),
        iconUrl: view.iconUrl,
        isPending: setEnabled.isPending && setEnabled.variables.installId === installId,
        ready: connectionStatus === 'connected',
        enabled: view.enabled,
        runtimeSupported: view.runtimeSupported,
        actionsDisabled: installId === undefined,
        badge: view.runtimeSupported ? undefined : t('connectors.refused.unavailable'),
      },
      {
        onOpen: () => setOpenedId(id),
        onToggle: (enabled) => installId && setEnabled.mutate({ installId, enabled }),
        removeLabel: t('connector.installed.uninstall'),
        hasProductIcon: () => true,
      },
    );
  }
  if (cards.length === 0) return null;
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-medium">{t('connectors.hosted')}</h2>
      <CardGrid label={t('connectors.hosted')}>
        {cards.map(({ item, open, presentation: { badge, toggle } }) => (
          <MarketCard
            key={item.id}
            title={item.name}
            text={item.description}
            iconUrl={item.iconSource.url}
            icon={AppWindow}
            showsInitial
            badge={badge}
            onOpen={open}
          >
            {toggle && (
              <Switch
                label={toggle.label}
                isOn={toggle.checked}
                isDisabled={toggle.disabled}
                onChange={toggle.onChange}
              />
            )}
          </MarketCard>
        ))}
      </CardGrid>
      {openedId && (
        <MarketDetailDialog resourceId={openedId} onClose={() => setOpenedId(undefined)} />
      )}
    </section>
  );
}
