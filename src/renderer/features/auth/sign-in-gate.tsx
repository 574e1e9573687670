import { useQueryClient } from '@tanstack/react-query';
import { Activity, useEffect, useLayoutEffect, useMemo, type ReactNode } from 'react';
import { replaceStartScreen } from '#renderer/platform/desktop/start-screen.ts';
import { cancelConfirmation } from '#renderer/platform/design/confirm.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import {
  PageSessionContext,
  useIdentityReading,
  usePageServices,
} from '#renderer/platform/identity/page-context.ts';
import type { PageIdentityScope } from '#renderer/platform/identity/page-identity-scope.ts';
import { createPageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { usePrivateStorage } from '#renderer/platform/storage/use-private-storage.ts';
import { AccountProblem } from './account-problem.tsx';
import { ForceLogoutDialog } from './force-logout-dialog.tsx';
import { SignInScreen } from './sign-in-screen.tsx';

/**
 * Renders the children for the signed-in identity and remounts them for another one. While the same user has to
 * sign in again, they are hidden but keep their state.
 */
export function SignInGate({ children }: { children: ReactNode }) {
  const { identity } = usePageServices();
  const reading = useIdentityReading();
  const isClosed =
    reading.kind === 'failed' ||
    (reading.kind === 'known' && (!reading.account.loggedIn || !identity.scope));
  useLayoutEffect(() => {
    if (isClosed) replaceStartScreen();
  }, [isClosed]);
  if (reading.kind === 'loading') {
    return (
      <div role="status" aria-label={t('design.loading')} className="flex h-full animate-late">
        <div className="m-auto text-muted">
          <Spinner size={20} />
        </div>
      </div>
    );
  }
  if (reading.kind === 'failed') {
    return (
      <div className="flex h-full">
        <ErrorState error={reading.error} onRetry={() => void identity.refresh()} />
      </div>
    );
  }

  const { account } = reading;
  const { scope } = identity;
  const isOpen = account.loggedIn && scope !== undefined;
  return (
    <>
      {scope && (
        <Activity key={scope.activationId} mode={isOpen ? 'visible' : 'hidden'}>
          <IdentitySession identity={identity}>{children}</IdentitySession>
        </Activity>
      )}
      {!account.loggedIn && <SignInScreen account={account} />}
      {account.loggedIn && !scope && <AccountProblem account={account} />}
      <ForceLogoutDialog />
    </>
  );
}

function IdentitySession(props: { identity: PageIdentityScope; children: ReactNode }) {
  const { identity, children } = props;
  const { clients } = usePageServices();
  const queryClient = useQueryClient();
  const session = useMemo(() => createPageSession(identity, clients), [identity, clients]);
  useEffect(
    () => () => {
      if (!session.isCurrent())
        queryClient.removeQueries({ queryKey: [session.scope.activationId] });
    },
    [session, queryClient],
  );
  useEffect(
    () =>
      session.onDesktopEvent('onAuthContextChanged', ({ reason }) => {
        if (reason === 'profile-update') void identity.refresh();
      }),
    [session, identity],
  );
  // A question to this user must not stay open over the sign-in screen, where anybody could answer it.
  useEffect(() => cancelConfirmation, []);
  const isReady = usePrivateStorage(session);
  // The message box, if there is one, has received the text by now.
  useLayoutEffect(() => {
    if (isReady) replaceStartScreen();
  }, [isReady]);
  return isReady && <PageSessionContext value={session}>{children}</PageSessionContext>;
}
