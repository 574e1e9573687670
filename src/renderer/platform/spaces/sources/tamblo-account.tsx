import { useMutation, useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceSourceApi } from './source-records.ts';
import { useSourceMarket } from './use-market.ts';

interface AccountLabelProps {
  api: Pick<SpaceSourceApi, 'account'>;
  scope: SpaceScope;
  spaceId: string;
  connectionId: string;
  sessionKey: string;
  hasCaption?: boolean;
}

/** Names the Tamblo account whose documents are listed. */
export function TambloAccountLabel(props: AccountLabelProps) {
  const { api, scope, spaceId, connectionId, sessionKey, hasCaption = true } = props;
  const account = useQuery({
    queryKey: ['collaboration-space', 'tamblo-account', scope, sessionKey, spaceId, connectionId],
    queryFn: ({ signal }) => api.account({ scope, connectionId, signal }),
    staleTime: 0,
    retry: false,
    // Offline, the label says so at once.
    networkMode: 'online',
  });
  const text = () => {
    if (account.isPaused || account.isError) return t('spaceFeishu.accountUnavailable');
    if (account.isPending) return t('spaceTamblo.accountLoading');
    return account.data ?? t('spaceTamblo.accountUnknown');
  };
  return (
    <div className="min-w-0">
      {hasCaption && <p className="text-small text-muted">{t('spaceTamblo.account')}</p>}
      <p aria-live="polite" className="truncate">
        {text()}
      </p>
    </div>
  );
}

interface MarketButtonProps {
  api: Pick<SpaceSourceApi, 'marketUrl'>;
  scope: SpaceScope;
  /** Called when the user comes back to the window, perhaps with another account connected. */
  onReturn: () => void;
}

/** Opens the page where the user connects Tamblo, or another account of it. */
export function TambloConnectorMarketButton({ api, scope, onReturn }: MarketButtonProps) {
  const openMarket = useSourceMarket(api, scope);
  const open = useMutation({
    meta: { showsFailure: true },
    mutationFn: async () => {
      try {
        return await openMarket();
      } catch (error) {
        const isAborted = error instanceof Error && error.name === 'AbortError';
        if (!isAborted) toast.error(t('chatInput.webLink.openFailed'));
        throw new Error('Could not open the Tamblo connector market', { cause: error });
      }
    },
  });
  const comeBack = useEffectEvent(onReturn);
  const openedFor = open.data?.signal;
  useEffect(() => {
    if (!openedFor) return undefined;
    const notice = (): void => {
      if (!openedFor.aborted) comeBack();
    };
    window.addEventListener('focus', notice);
    return () => window.removeEventListener('focus', notice);
  }, [openedFor]);
  return (
    <Button size="small" disabled={open.isPending} onClick={() => open.mutate()}>
      {t('spaceTamblo.connect')}
    </Button>
  );
}
