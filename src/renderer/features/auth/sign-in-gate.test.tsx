import { act, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { expect, it, vi } from 'vitest';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { AccountStatus } from '#renderer/platform/identity/page-identity-scope.ts';
import { renderPage, signedInAccount } from '#renderer/test/render-page.tsx';
import { CodedError } from '#shared/errors.ts';
import { testIdentityScope } from '#test/identity.ts';
import { SignInGate } from './sign-in-gate.tsx';

const signedOutAccount: AccountStatus = {
  authState: 'logged_out',
  loggedIn: false,
  isBiz: false,
  userId: undefined,
  username: undefined,
  orgName: undefined,
  localIdentity: { state: 'signed_out', validUntil: null },
  pendingLoginUrl: undefined,
};

/** Counts clicks, which shows whether the component kept its state. */
function Work() {
  const [count, setCount] = useState(0);
  const { scope } = usePageSession();
  return <Button onClick={() => setCount(count + 1)}>{`${scope.activationId} ${count}`}</Button>;
}

const usualMethods = { browser: true, qr: true, premium: false, isPremiumDirect: false };

async function openGate(account: AccountStatus, isAsked = false, methods = usualMethods) {
  const current = { account };
  const login = { resolve() {}, reject(_error: Error) {} };
  const procedures = {
    'auth.status': () => current.account,
    'auth.loginMethods': () => methods,
    'auth.consumePendingAutoLogin': () => ({ pending: isAsked }),
    'auth.startLogin': vi.fn<() => string>(() => 'https://login.example/'),
    'auth.waitForLogin': () =>
      new Promise<void>((resolve, reject) => Object.assign(login, { resolve, reject })),
  };
  const page = await renderPage(
    <SignInGate>
      <Work />
    </SignInGate>,
    procedures,
  );
  const become = (next: AccountStatus): void => {
    current.account = next;
    act(() => page.identityChanges.emit('invalidated'));
  };
  return { ...page, login, become, procedures };
}

it('signs in through the browser', async () => {
  const { user, login, become } = await openGate(signedOutAccount);
  await user.click(screen.getByRole('button', { name: 'Sign in' }));
  await screen.findByText('Waiting for you to sign in');
  become(signedInAccount);
  login.resolve();
  expect(await screen.findByText('activation-ann 0')).toBeTruthy();
});

it('starts the sign-in that a link has asked for', async () => {
  const { procedures } = await openGate(signedOutAccount, true);
  await screen.findByText('Waiting for you to sign in');
  expect(procedures['auth.startLogin']).toHaveBeenCalledOnce();
});

it('offers only the other sign-in methods that the deployment has', async () => {
  const { user, procedures } = await openGate(signedOutAccount);
  const qr = await screen.findByRole('button', { name: 'Scan a QR code' });
  expect(screen.queryByRole('button', { name: /organisation/ })).toBeNull();
  await user.click(qr);
  await screen.findByText('Waiting for you to sign in');
  expect(procedures['auth.startLogin'].mock.lastCall?.at(0)).toEqual({ method: 'qr' });
});

it('signs in at the organisation’s service where only that is allowed', async () => {
  const methods = { browser: false, qr: false, premium: true, isPremiumDirect: true };
  const { user, procedures } = await openGate(signedOutAccount, false, methods);
  await user.click(await screen.findByRole('button', { name: /organisation/ }));
  await screen.findByText('Waiting for you to sign in');
  expect(procedures['auth.startLogin'].mock.lastCall?.at(0)).toEqual({ realm: 'premiumIam' });
  expect(screen.queryByRole('button', { name: 'Sign in' })).toBeNull();
});

it('resumes waiting after a reload, and explains a failure', async () => {
  const pendingLoginUrl = 'https://login.example/';
  const { user, login, procedures } = await openGate({ ...signedOutAccount, pendingLoginUrl });
  await screen.findByText('Waiting for you to sign in');
  login.reject(new CodedError('NETWORK'));
  expect((await screen.findByRole('alert')).textContent).toContain('cannot be reached');
  await user.click(screen.getByRole('button', { name: 'Sign in' }));
  expect(procedures['auth.startLogin']).toHaveBeenCalledOnce();
});

it('cancels an open confirmation when the user is signed out', async () => {
  const { become } = await openGate(signedInAccount);
  await screen.findByText('activation-ann 0');
  const onAnswer = vi.fn<(isAgreed: boolean) => void>();
  act(() => void confirm({ title: 'Allow full access?', action: 'Allow' }).then(onAnswer));
  become(signedOutAccount);
  await waitFor(() => expect(onAnswer).toHaveBeenCalledWith(false));
});

it('keeps the screen state for the same user, and resets it for another', async () => {
  const { user, become } = await openGate(signedInAccount);
  await user.click(await screen.findByText('activation-ann 0'));

  const pausedScope = testIdentityScope('ann');
  const localIdentity = { state: 'unverified', pausedScope, validUntil: null } as const;
  become({ ...signedInAccount, loggedIn: false, localIdentity });
  await screen.findByText(/Sign in again to continue/);
  become(signedInAccount);
  await waitFor(() => expect(screen.queryByText(/Sign in again/)).toBeNull());
  screen.getByText('activation-ann 1');

  const scope = testIdentityScope('bob');
  become({ ...signedInAccount, localIdentity: { state: 'active', scope, validUntil: null } });
  await screen.findByText('activation-bob 0');
  expect(screen.queryByText(/activation-ann/)).toBeNull();
});
