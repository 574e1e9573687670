import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Tells users where the key of their stored passwords is if the system's keyring is missing or has refused. */
export function MissingKeyringNotice() {
  const { app } = useRpc();
  const queryClient = useQueryClient();
  const { data } = useQuery({ ...app.getKeyLocation.queryOptions(), staleTime: Infinity });
  const retry = useMutation({
    ...app.retryKeyring.mutationOptions(),
    onSuccess: (location) => queryClient.setQueryData(app.getKeyLocation.queryKey(), location),
  });
  if (data !== 'file') return null;
  const action = (
    <Button isBusy={retry.isPending} onClick={() => retry.mutate()}>
      {t('common.retry')}
    </Button>
  );
  return (
    <Notice tone="info" action={action}>
      {t('secrets.inFile')}
    </Notice>
  );
}
