import { useQuery } from '@tanstack/react-query';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { hasOwnSection } from '#renderer/platform/connectors/use-connectors.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { connectorStatusLabel, ConnectorStatusIndicator } from '../installed/connector-status.tsx';
import { toBuiltinConnectorItem } from './builtin-items.ts';

/** Lists the connectors to this computer's own applications, on systems that have some. */
export function BuiltinSection({ onOpen }: { onOpen: (connectorId: string) => void }) {
  const { mcp } = useRpc();
  const { data = [] } = useQuery(mcp.listNativeConnectorGroups.queryOptions());
  const groups = data.filter(({ id }) => !hasOwnSection(id));
  if (groups.length === 0) return null;
  const items = groups.map(({ id, enabled, authState, capabilities }) =>
    toBuiltinConnectorItem(id, {
      translate: t,
      state: { enabled, ready: enabled, installed: true, authState, capabilities },
    }),
  );
  return (
    <div className="mt-8">
      <List label={t('connectors.builtin')}>
        {items.map((item) => (
          <ListRow
            key={item.id}
            title={item.name}
            text={item.description}
            onOpen={() => onOpen(item.id)}
          >
            <span className="flex items-center gap-1.5 text-small text-muted">
              <ConnectorStatusIndicator status={item.connectionStatus} />
              {item.pendingLabel ?? connectorStatusLabel(item.connectionStatus)}
            </span>
          </ListRow>
        ))}
      </List>
    </div>
  );
}
