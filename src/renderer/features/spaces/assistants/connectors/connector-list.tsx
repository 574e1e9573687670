import { useQuery } from '@tanstack/react-query';
import { Plug } from 'lucide-react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceKey } from '../../use-spaces.ts';
import { useTeamAssistantPanel } from '../panel-context.tsx';
import { TeamAssistantConnectorConfigure } from './connector-configure.tsx';
import { useConnectorsContext } from './connectors-context.tsx';

/** Returns the connectors of the space that the panel shows. */
export function useConnectorList() {
  const { connectors } = useConnectorsContext();
  const { space } = useTeamAssistantPanel();
  return useQuery({
    queryKey: [...useSpaceKey(space.id), 'connectors'],
    queryFn: ({ signal }) => connectors.list(signal),
  });
}

interface ConnectorListProps {
  assistantId: string;
  canManage: boolean;
}

/** Lists the connectors that an assistant can use. */
export function ConnectorList({ assistantId, canManage }: ConnectorListProps) {
  const list = useConnectorList();
  const { locale } = useConnectorsContext();
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.isLoadingError)
    return <ErrorState error={list.error} onRetry={() => void list.refetch()} />;
  if (list.data.length === 0) return null;
  return (
    <List label={t('spaces.connectors')}>
      {list.data.map((connector) => {
        const { id, name, name_zh: chineseName, is_connected: isConnected } = connector;
        const shownName = (locale === 'zh' && chineseName) || name;
        return (
          <ListRow
            key={id}
            icon={Plug}
            title={shownName}
            text={
              <Status tone={isConnected ? 'ok' : 'off'}>
                {t(isConnected ? 'spaces.connectors.connected' : 'spaces.connectors.off')}
              </Status>
            }
          >
            <TeamAssistantConnectorConfigure
              assistantId={assistantId}
              connectorKey={id}
              connector={{ ...connector, name: shownName }}
              canManage={canManage}
              locale={locale}
            />
          </ListRow>
        );
      })}
    </List>
  );
}
