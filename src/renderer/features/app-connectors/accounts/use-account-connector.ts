import { useMutation, type UseMutationOptions } from '@tanstack/react-query';
import { useState } from 'react';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import type { StatusTone } from '#renderer/platform/design/status.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { AccountConnectorStatus } from '#shared/app-connectors/account-connector-status.ts';

export type AccountService = 'google' | 'microsoft';

export type AccountStatus = AccountConnectorStatus & { isVisible: boolean };

export const accountFailures: FailureTexts = {
  ACCOUNT_CONNECTOR_NOT_ALLOWED: 'accountConnectors.notAllowed',
  ACCOUNT_CONNECTOR_RECONNECT_REQUIRED: 'accountConnectors.signOutFirst',
  ACCOUNT_CONNECTOR_SIGN_IN_CANCELLED: 'accountConnectors.signIn.cancelled',
  ACCOUNT_CONNECTOR_START_FAILED: 'accountConnectors.workerFailed',
};

/** Follows the state of a connector. Both values are undefined until the first answer. */
export function useAccountStatus(service: AccountService): {
  status?: AccountStatus;
  error?: unknown;
} {
  const { accountConnectors } = useRpc();
  const [status, setStatus] = useState<AccountStatus>();
  const [error, setError] = useState<unknown>();
  useSubscription(accountConnectors.status, { service }, { onData: setStatus, onError: setError });
  return { status, error };
}

/** Works like `useMutation`, and explains the failures of these connectors. */
export function useAccountChange<Input>(options: UseMutationOptions<void, Error, Input>) {
  return useMutation({
    ...options,
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, accountFailures),
  });
}

/** Returns the state in a few words. */
export function describeAccountStatus(status: AccountStatus): { tone: StatusTone; text: string } {
  const { enabled, authState, isSigningIn, account, hasClient, serverState } = status;
  if (isSigningIn) return { tone: 'busy', text: t('connectors.signIn.waiting') };
  if (!hasClient) return { tone: 'off', text: t('accountConnectors.status.setUp') };
  if (serverState === 'error') {
    return { tone: 'error', text: t('accountConnectors.status.failed') };
  }
  if (authState === 'disconnected') {
    return { tone: 'warning', text: t('accountConnectors.status.signedOut') };
  }
  if (!enabled) return { tone: 'off', text: t('accountConnectors.status.off') };
  return { tone: 'ok', text: account ?? t('accountConnectors.status.signedIn') };
}
