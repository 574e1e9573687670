import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import type { AccountStatus } from '#renderer/platform/identity/page-identity-scope.ts';
import { useSignOut } from '#renderer/platform/account/use-sign-out.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { FullPageMessage } from './full-page-message.tsx';

/** Explains why the signed-in account cannot be used, and offers to retry or sign out. */
export function AccountProblem({ account }: { account: AccountStatus }) {
  const { auth } = usePageServices().openRpc;
  const confirmAccount = useMutation(auth.refreshLocalIdentityStatus.mutationOptions());
  const seat = useMutation(auth.requestSeat.mutationOptions());
  const signOut = useSignOut();
  const isDenied = account.localIdentity.state === 'access_denied';
  const denial = seat.data?.status === 'pending' ? 'auth.seatRequested' : 'auth.accessDenied';
  return (
    <FullPageMessage
      title={account.orgName ?? account.username ?? ''}
      text={t(isDenied ? denial : 'auth.unverified')}
    >
      <Button
        kind="primary"
        isBusy={confirmAccount.isPending}
        onClick={() => confirmAccount.mutate({ force: true })}
      >
        {t('common.retry')}
      </Button>
      {isDenied && !seat.isSuccess && (
        <Button isBusy={seat.isPending} onClick={() => seat.mutate()}>
          {t('auth.requestSeat')}
        </Button>
      )}
      <Button kind="quiet" isBusy={signOut.isPending} onClick={() => signOut.mutate()}>
        {t('auth.signOut')}
      </Button>
    </FullPageMessage>
  );
}
