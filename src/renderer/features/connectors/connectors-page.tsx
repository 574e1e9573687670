import { Plug, Plus } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { computerUseConnectorId } from '#shared/mcp/computer-use.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { ConnectorCard } from './connector-card.tsx';
import { ConnectorDialog } from './connector-dialog.tsx';

export default function ConnectorsPage() {
  const { mcp } = useRpc();
  const [connectors, setConnectors] = useState<readonly ConnectorState[]>();
  const [error, setError] = useState<unknown>();
  /** Holds the connector whose form is open, or "new" while adding one. */
  const [edited, setEdited] = useState<ConnectorState | 'new'>();
  useSubscription(mcp.servers, undefined, {
    // Computer use has a section of its own.
    onData: (all: readonly ConnectorState[]) =>
      setConnectors(all.filter(({ connectorId }) => connectorId !== computerUseConnectorId)),
    onError: setError,
  });

  if (error) return <ErrorState error={error} />;
  if (!connectors) return <SkeletonLines label={t('design.loading')} />;
  const addButton = (
    <Button icon={Plus} kind="primary" onClick={() => setEdited('new')}>
      {t('connectors.add')}
    </Button>
  );
  return (
    <>
      {connectors.length === 0 ? (
        <EmptyState icon={Plug} title={t('connectors.none')} text={t('connectors.text')}>
          {addButton}
        </EmptyState>
      ) : (
        <>
          <PageIntro text={t('connectors.text')}>{addButton}</PageIntro>
          <ul className="flex flex-col gap-2">
            {connectors.map((connector) => (
              <li key={connector.connectorId}>
                <ConnectorCard connector={connector} onEdit={() => setEdited(connector)} />
              </li>
            ))}
          </ul>
        </>
      )}
      {edited && (
        <ConnectorDialog
          connector={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(undefined)}
        />
      )}
    </>
  );
}
