import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { ChannelMark } from '#renderer/platform/im-channels/channel-mark.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';

/** Connects the assistant to WeCom, where the service offers that. */
export function WecomRow() {
  const { performConnectorAction, cancelConnectorAuthorization } = useRpc().personalAssistant;
  const scope = useSpaceScope();
  const queryClient = useQueryClient();
  const queryKey = ['personal-assistant', scope, 'wecom'];
  const { data } = useQuery({
    queryKey,
    queryFn: () => performConnectorAction.mutate({ action: 'status', scope }),
  });
  const running = useRef<string>(undefined);
  const connect = useMutation({
    async mutationFn() {
      const authorizationId = crypto.randomUUID();
      running.current = authorizationId;
      try {
        return await performConnectorAction.mutate({ action: 'authorize', scope, authorizationId });
      } finally {
        running.current = undefined;
      }
    },
    onSuccess: (status) => queryClient.setQueryData(queryKey, status),
  });
  const cancel = (): void => {
    const authorizationId = running.current;
    if (authorizationId === undefined) return;
    cancelConnectorAuthorization.mutate({ scope, authorizationId }).catch(() => {});
  };
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- only when the list closes
  useEffect(() => cancel, []);
  if (!data?.isOffered) return null;
  const name = channelNameOf('wecom');
  return (
    <List label={name} isLabelHidden>
      <ListRow
        picture={<ChannelMark channelId="wecom" size={20} />}
        title={name}
        text={
          data.isConnected && (
            <Status tone="ok">{t('personalAssistant.connectors.connected')}</Status>
          )
        }
      >
        {!data.isConnected &&
          (connect.isPending ? (
            <Button kind="quiet" onClick={cancel}>
              {t('common.cancel')}
            </Button>
          ) : (
            <Button onClick={() => connect.mutate()}>
              {t('personalAssistant.connectors.connect')}
            </Button>
          ))}
      </ListRow>
    </List>
  );
}
