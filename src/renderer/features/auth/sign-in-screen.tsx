import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import type { AccountStatus } from '#renderer/platform/identity/page-identity-scope.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { describeAuthFailure } from '#shared/auth-failure.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { FullPageMessage } from './full-page-message.tsx';
import { OrganizationDialog } from './organization-dialog.tsx';

const log = createPageLogger('SignIn');

/** Starts a sign-in and waits while the user completes it on the sign-in page. */
export function SignInScreen({ account }: { account: AccountStatus }) {
  const language = useAtomValue(languageAtom);
  const title = getLocalizedDisplayName([language]);
  const { start, wait, reopen, cancel } = useSignIn(account.pendingLoginUrl);
  const { auth } = usePageServices().openRpc;
  const methods = useQuery(auth.loginMethods.queryOptions()).data;
  const [isChoosing, setIsChoosing] = useState(false);
  const signInAt = (organization: string): void => {
    setIsChoosing(false);
    start.mutate({ realm: 'premiumIam', organization });
  };

  if (wait.isPending || wait.isSuccess) {
    return (
      <FullPageMessage title={title} text={t('auth.waiting')} help={<Slot name="sign-in" />}>
        <Button isBusy className="h-10 w-full">
          {t('workbench.waitingForSignIn')}
        </Button>
        <div className="flex justify-center gap-1">
          <Button kind="quiet" onClick={() => reopen.mutate()}>
            {t('auth.openAgain')}
          </Button>
          <Button kind="quiet" onClick={() => cancel.mutate()}>
            {t('common.cancel')}
          </Button>
        </div>
      </FullPageMessage>
    );
  }

  const error = start.error ?? wait.error;
  const code = readFailureCode(error);
  const hint = t(account.localIdentity.pausedScope ? 'auth.expired' : 'workbench.welcome');
  return (
    <FullPageMessage
      title={title}
      text={error ? describeAuthFailure(t, code) : hint}
      isFailure={error !== null && code !== 'LOGIN_CANCELLED'}
      help={<Slot name="sign-in" />}
    >
      {methods?.browser !== false && (
        <Button
          kind="primary"
          className="h-10 w-full"
          isBusy={start.isPending}
          onClick={() => start.mutate()}
        >
          {t('auth.signIn')}
        </Button>
      )}
      {methods?.qr && (
        <Button kind="quiet" onClick={() => start.mutate({ method: 'qr' })}>
          {t('auth.useQrCode')}
        </Button>
      )}
      {methods?.premium && (
        <Button
          kind="quiet"
          onClick={() =>
            methods.isPremiumDirect ? start.mutate({ realm: 'premiumIam' }) : setIsChoosing(true)
          }
        >
          {t('auth.useOrganization')}
        </Button>
      )}
      {isChoosing && (
        <OrganizationDialog onChoose={signInAt} onClose={() => setIsChoosing(false)} />
      )}
    </FullPageMessage>
  );
}

function useSignIn(pendingLoginUrl: string | undefined) {
  const { openRpc } = usePageServices();
  const { auth } = openRpc;
  const meta = { showsFailure: true };
  const wait = useMutation({ ...auth.waitForLogin.mutationOptions(), meta });
  const start = useMutation({
    mutationFn: (options: Parameters<typeof auth.startLogin.mutate>[0]) =>
      auth.startLogin.mutate(options),
    meta,
    onSuccess: (expectedAuthUrl) => wait.mutate({ expectedAuthUrl }),
  });
  const { mutate: signIn } = start;
  useEffect(() => {
    const collect = (): void => {
      openRpc.auth.consumePendingAutoLogin.mutate().then(
        ({ pending, source = 'unknown', edition = 'personal' }) => {
          if (!pending) return;
          log.info('Triggering login from deeplink intent', { source, edition });
          signIn(undefined);
        },
        (error: unknown) =>
          log.warn('Failed to read the sign-in request', { error: String(error) }),
      );
    };
    collect();
    return getDesktopApi().onAutoLoginRequested?.(collect);
  }, [openRpc, signIn]);
  const reopen = useMutation(auth.reopenLoginPage.mutationOptions());
  const cancel = useMutation(auth.cancelLogin.mutationOptions());

  // An attempt that was pending before a reload is resumed.
  const { mutate: resume } = wait;
  const isPending = pendingLoginUrl !== undefined;
  useEffect(() => {
    if (isPending) resume();
  }, [isPending, resume]);
  return { start, wait, reopen, cancel };
}
