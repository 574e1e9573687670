import { expect, test, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { openStore } from '../test/store.ts';
import { ActiveOAuthFlows } from './active-flows.ts';
import {
  bindOAuthIdentityTicket,
  IdentityOAuthBinding,
  oauthFlowTimeoutMs,
} from './identity-binding.ts';

function openBinding() {
  openTestDatabase();
  const { store } = openStore();
  const ann = testIdentityScope('ann');
  const binding = new IdentityOAuthBinding({
    requireScope: () => ann,
    store,
  });
  const change = () =>
    store.mutateSync(ann, ({ connectors }) => Object.assign(connectors[0]!.config, { scope: 'a' }));
  return { store, ann, binding, change };
}

test('a sign-in ends with its time, its identity and its configuration', () => {
  const { store, ann, binding, change } = openBinding();
  runWithTestIdentity(() => {
    expect(() => binding.captureIdentityOAuth('one')).toThrow('IDENTITY_CONNECTOR_NOT_FOUND');
    const { connectorId } = store.createCustom(ann, 'one', { url: 'https://tools.example/' });
    const capture = binding.captureIdentityOAuth('one');
    binding.assertIdentityOAuth(capture);
    const bob = () => runWithTestIdentity(() => binding.assertIdentityOAuth(capture), 'bob');
    expect(bob).toThrow('IDENTITY_SCOPE_STALE');

    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + oauthFlowTimeoutMs);
    expect(() => binding.assertIdentityOAuth(capture)).toThrow('IDENTITY_OAUTH_STALE');
    now.mockRestore();
    const assertCurrent = vi.fn<() => void>();
    const tracker = { scope: ann, connectorId, assertCurrent };
    const tracked = binding.captureIdentityOAuth('one', tracker);
    change();
    expect(() => binding.assertIdentityOAuth(capture)).toThrow('IDENTITY_OAUTH_STALE');
    binding.assertIdentityOAuth(tracked);
    expect(assertCurrent).toHaveBeenCalledOnce();
    const foreign = { ...tracker, connectorId: 'other' };
    expect(() => binding.captureIdentityOAuth('one', foreign)).toThrow('IDENTITY_OAUTH_STALE');
  }, 'ann');
});

test('an identity ticket is given only to the current flow of the current user', async () => {
  const { binding } = openBinding();
  let userId = 'ann';
  let isCurrent = true;
  const deps = { getUserId: () => userId, binding };
  const flow = { serverName: 'one', isCurrent: () => isCurrent };
  expect(bindOAuthIdentityTicket('ann', flow, undefined, deps)).toBeUndefined();
  const findTicketSource = () => async () => () => 'ticket';
  const prepare = bindOAuthIdentityTicket('ann', flow, undefined, { ...deps, findTicketSource });
  const readTicket = await prepare!();
  expect(readTicket()).toBe('ticket');
  userId = 'bob';
  expect(readTicket).toThrow('OAuth operation is no longer current');
  userId = 'ann';
  isCurrent = false;
  expect(readTicket).toThrow('OAuth operation is no longer current');
});

test('cancelling with a scope leaves the sign-ins of other identities alone', async () => {
  const flows = new ActiveOAuthFlows({ log });
  const start = (name: string, serverName = 'one', destination = 'connector') => {
    const identity = { scope: testIdentityScope(name), connectorId: 'a', revision: 1, deadline: 0 };
    const flow = { destination, serverName, identity, controller: new AbortController() };
    void flows.run(flow, () => new Promise(() => {}));
    return flow.controller.signal;
  };
  const ann = start('ann');
  const bob = start('bob');
  const others = [start('ann', 'two'), start('ann', 'one', 'other')];
  const before = flows.refreshRevision('one', testIdentityScope('bob'));
  flows.cancelOAuthFlowForServer('one', testIdentityScope('ann'));
  expect([ann, bob, ...others].map(({ aborted }) => aborted)).toEqual([true, false, false, false]);
  expect(flows.refreshRevision('one', testIdentityScope('bob'))).toBe(before);
  flows.cancelOAuthFlowForServer('one');
  expect(bob.aborted).toBe(true);
  expect(flows.refreshRevision('one', testIdentityScope('bob'))).not.toBe(before);
  flows.cancelAllPendingFlows();
  expect(others.every(({ aborted }) => aborted)).toBe(true);
});
