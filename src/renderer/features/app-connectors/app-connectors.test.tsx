import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { AccountConnectorStatus } from '#shared/app-connectors/account-connector-status.ts';
import { CodedError } from '#shared/errors.ts';
import GooglePage from './accounts/google-page.tsx';
import MicrosoftPage from './accounts/microsoft-page.tsx';
import { checkMicrosoftClient } from './setup/client-check.ts';

const newStatus: AccountConnectorStatus & { isVisible: boolean } = {
  enabled: false,
  authState: 'disconnected',
  isSigningIn: false,
  hasClient: false,
  serverState: 'idle',
  orgMode: false,
  subConnectors: [],
  isVisible: true,
};

/** Returns the procedure that reports one status for good. */
function report(change: Partial<typeof newStatus>): TestProcedures {
  return {
    // oxlint-disable-next-line require-yield -- the status never changes
    'accountConnectors.status': function* () {
      yield { ...newStatus, ...change };
    },
  };
}

const clientId = '42-abc.apps.googleusercontent.com';

it('saves a client only when the id and the secret can be right', async () => {
  const saved: unknown[] = [];
  const { user } = await renderScreen(<GooglePage onBack={() => {}} />, {
    ...report({}),
    'accountConnectors.saveClient': (input) => void saved.push(input),
  });
  const id = await screen.findByLabelText('Client ID');
  const secret = screen.getByLabelText('Client secret');
  const save = screen.getByRole('button', { name: 'Save and continue' });
  await user.type(id, 'my-project');
  await user.type(secret, clientId);
  await user.click(save);
  expect(screen.getAllByRole('alert')).toHaveLength(2);
  expect(document.activeElement).toBe(id);
  expect(saved).toEqual([]);

  await user.clear(id);
  await user.type(id, ` ${clientId} `);
  await user.clear(secret);
  await user.type(secret, 'GOCSPX-1{Enter}');
  const client = { clientId, clientSecret: 'GOCSPX-1' };
  await expect.poll(() => saved).toEqual([{ service: 'google', client }]);
});

const id = '1b2c3d4e-0000-4000-8000-000000000001';

it.each([
  ['the overview', id, id.replace('1b', '2b'), []],
  ['a domain', id, 'contoso.onmicrosoft.com', []],
  ['the client ID twice', id, ` ${id}`, ['directory']],
  ['the display name', 'My agent', 'Contoso', ['clientId', 'directory']],
])('checks what was pasted from %s', (_source, pastedId, pastedDirectory, wrong) => {
  const checked = Object.entries(checkMicrosoftClient(pastedId, pastedDirectory));
  expect(checked.filter(([, { error }]) => error).map(([name]) => name)).toEqual(wrong);
});

it("quotes the service's reason when the sign-in fails", async () => {
  const reason = 'AADSTS700016: Application was not found in the directory';
  const { user } = await renderScreen(<MicrosoftPage onBack={() => {}} />, {
    ...report({ hasClient: true }),
    'accountConnectors.connect'() {
      throw new CodedError('ACCOUNT_CONNECTOR_SIGN_IN_FAILED', {
        message: reason,
        details: { kind: 'appConnectors', reason },
      });
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Sign in' }));
  expect((await screen.findByRole('alert')).textContent).toBe(`The sign-in failed: ${reason}`);
});

it('offers the parts of organisations only in organisation mode', async () => {
  const subConnectors = [
    { id: 'ms_mail', enabled: true },
    { id: 'ms_teams', enabled: false },
  ];
  const account = {
    hasClient: true,
    authState: 'connected',
    enabled: true,
    subConnectors,
  } as const;
  const { unmount } = await renderScreen(
    <MicrosoftPage onBack={() => {}} />,
    report({ ...account, subConnectors }),
  );
  await screen.findByRole('switch', { name: 'Outlook mail' });
  expect(screen.queryByRole('switch', { name: 'Teams' })).toBeNull();
  unmount();
  await renderScreen(
    <MicrosoftPage onBack={() => {}} />,
    report({ ...account, subConnectors, orgMode: true }),
  );
  await screen.findByRole('switch', { name: 'Teams' });
});

it('says that the worker does not start, and tries again', async () => {
  const enabled: unknown[] = [];
  const { user } = await renderScreen(<GooglePage onBack={() => {}} />, {
    ...report({ hasClient: true, serverState: 'error', lastError: 'Cannot find module' }),
    'accountConnectors.connect'() {
      throw new CodedError('ACCOUNT_CONNECTOR_START_FAILED', { message: 'Cannot find module' });
    },
    'accountConnectors.setEnabled': (input) => void enabled.push(input),
  });
  await user.click(await screen.findByRole('button', { name: 'Sign in' }));
  // The notice explains it, so the failed sign-in adds nothing.
  const [notice, ...others] = screen.getAllByRole('alert');
  expect(others).toEqual([]);
  expect(notice?.textContent).toContain('Cannot find module');
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await expect.poll(() => enabled).toEqual([{ service: 'google', isEnabled: true }]);
});
