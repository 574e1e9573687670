import { expect, test } from 'vitest';
import type { CommittedAuthContextSnapshot } from '#main/auth/signed-in-account.ts';
import { capturePellumIdentity } from './pellum-identity.ts';

test('an import ends with the account that started it, but not with its next sign-in', () => {
  let context = {
    authRealm: 'standard',
    accountId: 'ann',
    orgId: null,
    teamId: null,
    sessionOrigin: 'https://api.example',
    authContextGeneration: 1,
    identityVersion: 2,
    profileGeneration: 3,
  } as CommittedAuthContextSnapshot;
  const accounts = {
    getCommittedAuthContextSnapshot: () => context,
    matchesAuthRuntimeIdentity: ({ accountId }: { accountId: string }) =>
      accountId === context.accountId,
  };
  const identity = capturePellumIdentity(accounts);
  expect(identity.key).toBe('["standard","ann",null,null,"https://api.example"]');
  expect(identity.activation).toBe(JSON.stringify([identity.key, 1, 2, 3]));
  context = { ...context, authContextGeneration: 2 };
  identity.assertCurrent();
  expect(capturePellumIdentity(accounts).activation).not.toBe(identity.activation);
  context = { ...context, accountId: 'bob' };
  expect(identity.assertCurrent).toThrow('PELLUM_IDENTITY_CHANGED');
  expect(() => capturePellumIdentity(undefined)).toThrow('PELLUM_IDENTITY_UNAVAILABLE');
});
