import { expect, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { testIdentityScope } from '#test/identity.ts';
import {
  type ConnectorAccessDescriptor,
  type ConnectorAction,
  createConnectorAccessPolicySnapshot,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from './access-policy.ts';
import { EnterpriseConnectorEntitlementRegistry } from './enterprise-entitlements.ts';
import { resolveConnectorAccessPolicyMode } from './management-policy.ts';

const custom = getPooledSourceAccessDescriptor('custom', false, 'mine', {
  url: 'https://mcp.example/api',
});
const rules = [{ origin: 'https://mcp.example' }];

test.each<
  [
    string,
    Parameters<typeof createConnectorAccessPolicySnapshot>[0],
    ConnectorAccessDescriptor,
    ConnectorAction,
    boolean,
  ]
>([
  ['own connectors', { mode: 'unrestricted' }, custom, 'connect', true],
  ['a blocked source', { mode: 'allow_all', blockedSources: ['custom'] }, custom, 'execute', false],
  ['a cleanup action', { mode: 'deny_all', blockedSources: ['custom'] }, custom, 'remove', true],
  ['running a denied connector', { mode: 'deny_all' }, custom, 'execute', false],
  ['configuring a denied connector', { mode: 'deny_all' }, custom, 'configure', true],
  ['a connector that a rule names', { mode: 'rules', rules }, custom, 'execute', true],
  [
    'a connector that no rule names',
    { mode: 'rules', rules: [{}, { id: 'x' }] },
    custom,
    'execute',
    false,
  ],
  ['a market without an account', { mode: 'restricted' }, { source: 'market' }, 'connect', false],
  ['a plugin of the staff', { mode: 'torvane_restricted' }, { source: 'plugin' }, 'connect', true],
  [
    'a nameless recommendation',
    { mode: 'torvane_restricted' },
    { source: 'recommended' },
    'connect',
    false,
  ],
  [
    'a blocked connector of the market',
    { mode: 'unrestricted', blockedIds: ['x'] },
    getPooledSourceAccessDescriptor('market', false, 'x'),
    'connect',
    false,
  ],
])('decides on %s', (_what, policy, connector, action, answer) => {
  const snapshot = createConnectorAccessPolicySnapshot(policy);
  expect(decideConnectorAccess(snapshot, connector, action)).toBe(answer);
});

test('entitlements belong to one activation, and a summary listing keeps known configurations', () => {
  const registry = new EnterpriseConnectorEntitlementRegistry();
  const config = { command: 'serve' };
  const full = { id: 'a', name: 'A', config };
  const scope = testIdentityScope('ann');
  runWithChatIdentityScope(scope, () => {
    registry.register('org', [full, { id: 'b', name: 'B' }]);
    registry.replace('org', [{ id: 'a', name: 'New' }]);
    expect(registry.values('org')).toEqual([{ id: 'a', name: 'New', config }]);
  });
  runWithChatIdentityScope({ ...scope, activationId: 'later' }, () => {
    expect(registry.get('org', 'a')).toBeUndefined();
  });
});

test.each([
  [false, { organizationId: null }, 'restricted'],
  [true, null, 'restricted'],
  [true, { organizationId: 'torvane' }, 'torvane_restricted'],
  [true, { organizationId: null }, 'unrestricted'],
])('an account that is signed in: %s, with identity %j, is %s', (isSignedIn, identity, mode) => {
  const account = {
    isAuthenticated: () => isSignedIn,
    getConnectorPolicyIdentitySnapshot: () => identity,
  };
  expect(resolveConnectorAccessPolicyMode(account)).toBe(mode);
});
