import { type ReactNode, Suspense, useEffect, useState } from 'react';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { createTracking } from '../tracking.ts';

export interface AssistantConnector {
  id: string;
  name: string;
  description?: string;
  iconSource?: string;
  connected: boolean;
  pending: boolean;
  /** The token that gives the connector to the assistant. Absent if it works only on this computer. */
  mention?: string;
  onConfigure: () => void;
}

interface Catalog {
  /** Undefined until they have been read. */
  connectors?: readonly AssistantConnector[];
  onManageConnectors: () => void;
}

interface AssistantConnectorCatalogProps {
  /** False while the page is in the background. */
  active: boolean;
  /** False while the list is covered. */
  visible: boolean;
  children: (catalog: Catalog) => ReactNode;
}

/** Gives its children the installed connectors, and a dialog in which the user finds more. */
export function AssistantConnectorCatalog(props: AssistantConnectorCatalogProps) {
  const { active, visible, children } = props;
  const { personalAssistant } = useRpc();
  const [isOpen, setIsOpen] = useState(false);
  if (!active && isOpen) setIsOpen(false);
  const track = createTracking(personalAssistant);
  const open = (): void => {
    if (!active) return;
    setIsOpen(true);
    const action = 'connector_catalog_open';
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action, surface: 'resources' });
  };
  const close = (): void => {
    setIsOpen(false);
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action: 'close', surface: 'connector_catalog' });
  };
  // Nothing is followed for a list that nobody sees.
  if (!active || !(visible || isOpen)) return children({ onManageConnectors: open });
  return (
    <>
      <InstalledConnectors onManageConnectors={open}>{children}</InstalledConnectors>
      <Dialog
        isOpen={isOpen}
        onClose={close}
        title={t('personalAssistant.connectors.open')}
        width="wide"
      >
        <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>
          <Slot name="connector-market" />
        </Suspense>
      </Dialog>
    </>
  );
}

function InstalledConnectors({
  onManageConnectors,
  children,
}: Pick<Catalog, 'onManageConnectors'> & Pick<AssistantConnectorCatalogProps, 'children'>) {
  const { connectors } = useConnectors();
  return children({ connectors: connectors?.map(toRow), onManageConnectors });
}

function toRow(connector: ConnectorState): AssistantConnector {
  const { connectorId: id, displayName: name, description, iconUrl, status } = connector;
  const { config, source, canAuthenticate } = connector;
  // The assistant works elsewhere, where neither the user's sign-ins nor their programs are.
  const isReachable = config.type === 'http' && source !== 'custom' && !canAuthenticate;
  const label = name.replaceAll(/[:[\]\r\n]/g, ' ').trim();
  return {
    id,
    name,
    description,
    iconSource: iconUrl,
    connected: status === 'connected',
    pending: status === 'pending' || status === 'discovering',
    ...(isReachable && { mention: `@[mcp-server:${connector.name}:${label}]` }),
    onConfigure: () => void mainNavigation.navigate({ type: 'connectors', tab: 'installed' }),
  };
}
