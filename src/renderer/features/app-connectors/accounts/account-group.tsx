import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode, readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import {
  accountFailures,
  type AccountService,
  type AccountStatus,
  describeAccountStatus,
  useAccountChange,
} from './use-account-connector.ts';

interface AccountGroupProps {
  service: AccountService;
  status: AccountStatus;
  onChangeClient: () => void;
}

/** Signs the user in and out, and holds what a sign-in depends on. */
export function AccountGroup(props: AccountGroupProps) {
  const { service, status, onChangeClient } = props;
  const { authState, isSigningIn } = status;
  const firstRow = useRef<HTMLDivElement>(null);
  // Each step replaces the button that has led to it, so the focus moves on to the next one.
  useEffect(() => {
    if (document.activeElement === document.body) {
      firstRow.current?.querySelector('button')?.focus({ preventScroll: true });
    }
  }, [authState, isSigningIn]);
  return (
    <SettingsGroup title={t('accountConnectors.account')}>
      <div ref={firstRow}>
        <span role="status" className="sr-only">
          {describeAccountStatus(status).text}
        </span>
        {authState === 'connected' ? (
          <SignedInRow service={service} status={status} />
        ) : (
          <SignInRow service={service} isWaiting={isSigningIn} />
        )}
      </div>
      {service === 'microsoft' && <OrganizationRow status={status} />}
      <SettingsRow title={t('accountConnectors.client')} text={t('accountConnectors.client.text')}>
        <Button onClick={onChangeClient}>{t('accountConnectors.client.change')}</Button>
      </SettingsRow>
    </SettingsGroup>
  );
}

function SignedInRow({ service, status }: Pick<AccountGroupProps, 'service' | 'status'>) {
  const { accountConnectors } = useRpc();
  const signOut = useAccountChange(accountConnectors.disconnect.mutationOptions());
  const signedIn = t('accountConnectors.status.signedIn');
  return (
    <SettingsRow title={status.account ?? signedIn} text={status.account && signedIn}>
      <Button isBusy={signOut.isPending} onClick={() => signOut.mutate({ service })}>
        {t('connectors.signOut')}
      </Button>
    </SettingsRow>
  );
}

function SignInRow({ service, isWaiting }: { service: AccountService; isWaiting: boolean }) {
  const { accountConnectors } = useRpc();
  const signIn = useMutation({
    ...accountConnectors.connect.mutationOptions(),
    meta: { showsFailure: true },
  });
  const cancel = useAccountChange(accountConnectors.cancelConnect.mutationOptions());
  // A new attempt replaces the one that waits.
  const openPage = (): void => signIn.mutate({ service });
  return (
    <div>
      <SettingsRow
        title={t(isWaiting ? 'connectors.signIn.waiting' : 'accountConnectors.status.signedOut')}
        text={t('accountConnectors.signIn.text')}
      >
        {isWaiting ? (
          <div className="flex flex-wrap gap-2">
            <Button onClick={openPage}>{t('accountConnectors.signIn.again')}</Button>
            <Button onClick={() => cancel.mutate({ service })}>
              {t('connectors.signIn.cancel')}
            </Button>
          </div>
        ) : (
          <Button kind="primary" isBusy={signIn.isPending} onClick={openPage}>
            {t('connectors.signIn')}
          </Button>
        )}
      </SettingsRow>
      {signIn.error && !isStartFailure(signIn.error) && (
        <p role="alert" className="selectable px-4 pb-3 wrap-anywhere text-danger">
          {signInFailureText(signIn.error)}
        </p>
      )}
    </div>
  );
}

/** A worker that does not start has a notice of its own on the page. */
function isStartFailure(error: Error): boolean {
  return readFailureCode(error) === 'ACCOUNT_CONNECTOR_START_FAILED';
}

/** Quotes the service, because its reason usually says what is wrong with the user's client. */
function signInFailureText(error: Error): string {
  const { kind, reason } = readRpcErrorDetails(error) ?? {};
  return kind === 'appConnectors' && reason
    ? t('accountConnectors.signIn.failed', { reason })
    : failureText(error, accountFailures);
}

function OrganizationRow({ status }: { status: AccountStatus }) {
  const { accountConnectors } = useRpc();
  const change = useAccountChange(accountConnectors.setOrganizationMode.mutationOptions());
  const isSignedIn = status.authState === 'connected';
  const title = t('accountConnectors.organization');
  return (
    <SettingsRow
      title={title}
      text={joinSentences([
        t('accountConnectors.organization.text'),
        isSignedIn && t('accountConnectors.signOutFirst'),
      ])}
    >
      <Switch
        label={title}
        isOn={change.isPending ? change.variables.isOrganization : status.orgMode}
        isDisabled={isSignedIn || status.isSigningIn}
        onChange={(isOrganization) => change.mutate({ isOrganization })}
      />
    </SettingsRow>
  );
}
