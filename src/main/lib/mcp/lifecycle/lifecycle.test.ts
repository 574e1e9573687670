import { expect, test } from 'vitest';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { InProcessConnectors } from './in-process-connectors.ts';
import { McpPoolLifecycle } from './pool-lifecycle.ts';
import { captureProviderStartupOperation } from './startup-operation.ts';

/** Records the order of everything that a sign-in or sign-out does. */
function openLifecycle({ isIdentityMode = false, userId }: Record<string, unknown> = {}) {
  const steps: string[] = [];
  const note =
    (step: string) =>
    (detail?: unknown): void =>
      void steps.push(typeof detail === 'string' ? `${step} ${detail}` : step);
  const noteLater = (step: string) => async (detail?: unknown) => note(step)(detail);
  const connectors = new InProcessConnectors({ log });
  for (const name of ['google-connector', 'apple-connectors', 'wecom-mcp'] as const) {
    connectors.register(name, { start: note(`start ${name}`), stop: note(`stop ${name}`) });
  }
  connectors.register('microsoft-connector', {
    start: () => {
      throw new Error('Out of order');
    },
  });
  const lifecycle = new McpPoolLifecycle({
    isIdentityMode: isIdentityMode === true,
    getUserId: () => userId as string | undefined,
    pool: {
      deactivateIdentity: noteLater('disconnect'),
      setLifecycleSuspended: (isSuspended, reason) =>
        void steps.push(`${isSuspended ? 'suspend' : 'resume'} ${reason}`),
    },
    initMcpClientPool: note('connect'),
    flows: { cancelAllPendingFlows: note('cancel sign-ins') },
    connectors,
    log,
  });
  lifecycle.registerFollowers({
    hostedProvider: {
      cancelPendingAuthorizations: note('cancel hosted'),
      reset: note('reset hosted'),
    },
    cliProxy: { resetSecurityState: note('reset proxy') },
    applicationServices: {
      deactivateMcpClients: noteLater('deactivate'),
      reconcileMcpClients: noteLater('reconcile'),
    },
  });
  return { steps, lifecycle, connectors };
}

const hosted = 'cancel hosted, reset hosted';
const stopped = 'cancel sign-ins, stop google-connector, stop apple-connectors, stop wecom-mcp';

test('a sign-in resets the pool in order, and a connector that fails stops no other', async () => {
  const { steps, lifecycle } = openLifecycle({ userId: 'ann' });
  await lifecycle.startOrResetMcpPoolForLogin('post_login');
  expect(steps.splice(0).join(', ')).toBe(
    `${hosted}, reset proxy, deactivate mcp-post_login, suspend prepare_post_login, ${stopped}, ` +
      'disconnect, resume post_login, connect, ' +
      'start apple-connectors, start google-connector, reconcile post_login',
  );
  await lifecycle.destroyMcpPoolForLogout();
  expect(steps.join(', ')).toBe(
    `${hosted}, reset proxy, deactivate mcp-logout, suspend logout, ${stopped}, disconnect`,
  );
});

test('without a user the pool is left alone, and with identities it only follows them', async () => {
  const nobody = openLifecycle();
  await nobody.lifecycle.startOrResetMcpPoolForLogin();
  expect(nobody.steps.join(', ')).toBe(hosted);
  const { lifecycle, steps } = openLifecycle({ isIdentityMode: true, userId: 'ann' });
  await lifecycle.startOrResetMcpPoolForLogin();
  await lifecycle.destroyMcpPoolForLogout();
  expect(steps.join(', ')).toBe(`connect, ${hosted}, disconnect`);
});

test('the connectors of an identity are no longer started once it has left', async () => {
  const { connectors, steps } = openLifecycle();
  const activate = () => connectors.activateIdentityProviders(testIdentityScope('ann'));
  await runWithTestIdentity(activate, 'ann');
  expect(steps.splice(0)).toEqual(['start apple-connectors', 'start google-connector']);
  await expect(runWithTestIdentity(activate, 'bob')).rejects.toThrow('IDENTITY_SCOPE_STALE');
  expect(steps).toEqual([]);
});

test('a connector starts for the active identity, and neither without one nor during a migration', async () => {
  await runWithTestIdentity(async () => {
    const scope = testIdentityScope();
    const started: unknown[] = [];
    const capture = (status: { scope?: typeof scope }) =>
      captureProviderStartupOperation(
        () => status,
        async () => void started.push([getChatIdentityScope(), businessAdmission.listRunning()]),
      );
    await capture({ scope })?.();
    expect(started).toEqual([[scope, ['connector.provider-startup']]]);
    expect(capture({})).toBeUndefined();
    const reopen = businessAdmission.close('business');
    expect(capture({ scope })).toBeUndefined();
    reopen();
  });
});
