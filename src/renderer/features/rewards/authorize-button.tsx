import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Authorises the user's cloud account, which receives the rewards. */
export function AuthorizeButton({ onAuthorized }: { onAuthorized: () => void }) {
  const { rewards } = useRpc();
  const authorize = useMutation({
    mutationFn: () => rewards.authorizeCloudAccount.mutate(),
    meta: { showsFailure: true },
    onSuccess: onAuthorized,
    onError: (error) =>
      showErrorToast(error, {
        IDENTITY_SELECTION_REQUIRED: 'rewards.cloudAccount.missing',
        UNAUTHORIZED: 'rewards.cloudAccount.personal',
        MALFORMED_RESPONSE: 'rewards.failure',
      }),
  });
  return (
    <Button size="small" isBusy={authorize.isPending} onClick={() => authorize.mutate()}>
      {t('rewards.cloudAccount.action')}
    </Button>
  );
}
