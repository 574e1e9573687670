import { useMutation, useQueryClient } from '@tanstack/react-query';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceSourceApi } from './source-records.ts';
import { CollaborationSpaceStatusPanel } from './status-panel.tsx';
import { useSourceMarket } from './use-market.ts';

/** Begins the cache keys of the connections to sources. */
export const sourceConnectionKey = ['collaboration-space', 'source-import-connection'] as const;

interface NoticeProps {
  api: Pick<SpaceSourceApi, 'marketUrl'>;
  scope: SpaceScope;
}

/** Asks the user to connect a source before they import from it. */
export function SourceConnectionNotice({ api, scope }: NoticeProps) {
  const queryClient = useQueryClient();
  const openMarket = useSourceMarket(api, scope);
  const connect = useMutation({ mutationFn: openMarket, meta: { showsFailure: true } });
  const message = () => {
    if (connect.isError) return t('spaceFeishu.loadFailed');
    return t(connect.isSuccess ? 'spaceFeishu.authorizing' : 'spaceFeishu.connectionRequired');
  };
  return (
    <CollaborationSpaceStatusPanel
      message={message()}
      tone={connect.isError ? 'alert' : 'status'}
      primaryAction={{
        label: t('spaceFeishu.connect'),
        disabled: connect.isPending,
        onClick: () => connect.mutate(),
      }}
      secondaryAction={{
        label: t('spaceFeishu.retry'),
        onClick: () => void queryClient.invalidateQueries({ queryKey: sourceConnectionKey }),
      }}
    />
  );
}
