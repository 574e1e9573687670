import { cleanup, render } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { onTestFinished } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import { silentLogger } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { PageRoot } from '#renderer/bootstrap/page-root.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { PageSessionContext } from '#renderer/platform/identity/page-context.ts';
import {
  PageIdentityScope,
  type AccountStatus,
} from '#renderer/platform/identity/page-identity-scope.ts';
import { createPageSession } from '#renderer/platform/identity/page-session.ts';
import { createQueryClient } from '#renderer/platform/rpc/query-client.ts';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures, type TestProcedures } from './main-process.ts';

export const signedInAccount: AccountStatus = {
  authState: 'logged_in',
  loggedIn: true,
  userId: 'ann',
  username: 'Ann',
  isBiz: false,
  orgName: undefined,
  localIdentity: { state: 'active', scope: testIdentityScope('ann'), validUntil: null },
  pendingLoginUrl: undefined,
};

/** Renders a screen as a window does before sign-in. */
export async function renderPage(screens: ReactNode, procedures: TestProcedures = {}) {
  const clients = connectTestProcedures({ 'auth.status': () => signedInAccount, ...procedures });
  const openRpc = createRpcApi(clients.raw, '');
  const identityChanges = new Emitter<LocalIdentityChange>();
  const identity = new PageIdentityScope({
    readStatus: () => openRpc.auth.status.query(),
    onStatusChanged: identityChanges.on,
    log: silentLogger,
  });
  onTestFinished(identity.start());
  await identity.refresh();
  const queryClient = createQueryClient({ log: silentLogger, showFailure: showErrorToast });
  const services = { identity, clients, openRpc };
  onTestFinished(cleanup);
  const page = render(
    <PageRoot services={services} queryClient={queryClient}>
      {screens}
    </PageRoot>,
  );
  return { ...page, ...services, queryClient, identityChanges, user: userEvent.setup() };
}

/** Renders part of the main window for a signed-in user. */
export async function renderScreen(screen: ReactNode, procedures?: TestProcedures) {
  const page = await renderPage(null, procedures);
  const session = createPageSession(page.identity, page.clients);
  page.rerender(
    <PageRoot services={page} queryClient={page.queryClient}>
      <PageSessionContext value={session}>{screen}</PageSessionContext>
    </PageRoot>,
  );
  return { ...page, session };
}
