import { describe, expect, it } from 'vitest';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import {
  deriveLocalIdentityKey,
  isLocalIdentityKey,
  type LocalIdentityDescriptor,
} from './identity-key.ts';
import { rejectInLocalIdentityPhase1A } from './phase-restriction.ts';
import {
  captureLocalIdentityScope,
  getChatIdentityScope,
  installLocalIdentitySource,
  requireChatIdentityScope,
  waitForChatIdentityScope,
} from './scope.ts';
import { SharedOwnerCache } from './shared-owner.ts';

describe('identity key', () => {
  const authorities = {
    localIdentityAuthorities: [
      { id: 'main', origins: ['https://api.example.com', 'https://both.example.com'] },
      { id: 'other', origins: ['https://both.example.com'] },
      { id: 'premium-origin:https://a.example.com', origins: ['https://b.example.com'] },
    ],
    localIdentityAuthorityStrategies: { premiumIam: 'premiumOriginV1' as const },
  };
  const person: LocalIdentityDescriptor = {
    authority: 'HTTPS://API.example.com:443/',
    authRealm: 'standard',
    kind: 'personal',
    userId: ' 7 ',
    orgId: 'ignored',
  };

  it.each<[Partial<LocalIdentityDescriptor>, string | null]>([
    [{}, 'v2:["main","personal"," 7 ",null]'],
    [{ kind: 'organization', orgId: 'o' }, 'v2:["main","organization"," 7 ","o"]'],
    [
      { kind: 'organization', orgId: 'o', authRealm: 'premiumIam' },
      'v2:["premium-origin:https://api.example.com","organization"," 7 ","o"]',
    ],
    [{ kind: 'organization', orgId: ' ' }, null],
    [{ userId: ' ' }, null],
    [{ authority: 'https://both.example.com' }, null],
    [{ authority: 'https://b.example.com' }, null],
    [{ authority: 'https://unknown.example.com' }, null],
    [{ authority: 'https://api.example.com/path' }, null],
    [{ authority: 'https://api.example.com\t' }, null],
    [{ authority: 'https://user@api.example.com' }, null],
  ])('of %j is %j', (change, key) => {
    expect(deriveLocalIdentityKey({ ...person, ...change }, authorities)).toBe(key);
    expect(isLocalIdentityKey(key ?? '')).toBe(key !== null);
  });

  it('is valid only in canonical form', () => {
    expect(isLocalIdentityKey('v2:["main", "personal","7",null]')).toBe(false);
    expect(isLocalIdentityKey('v2:["main","personal","7","o"]')).toBe(false);
  });
});

describe('identity scope', () => {
  const scope = testIdentityScope('ann');

  it('follows an operation through its waits and ends with the sign-in', async () => {
    await runWithTestIdentity(async () => {
      await Promise.resolve();
      expect(requireChatIdentityScope()).toEqual(scope);
      runWithTestIdentity(() => {
        expect(() => captureLocalIdentityScope(scope)).toThrow('IDENTITY_SCOPE_STALE');
      }, 'bob');
      expect(captureLocalIdentityScope(scope)).toEqual(scope);
    }, 'ann');
    expect(getChatIdentityScope()).toBeUndefined();
    expect(() => requireChatIdentityScope()).toThrow('IDENTITY_REQUIRED');
    await expect(waitForChatIdentityScope(scope)).rejects.toThrow('IDENTITY_SCOPE_STALE');
  });

  it('waits for a paused identity, and only for that one', async () => {
    const waited: string[] = [];
    const signOut = installLocalIdentitySource({
      activeScope: undefined,
      pausedScope: scope,
      requireScope: () => scope,
      waitForScope: async ({ identityKey }) => void waited.push(identityKey),
    });
    await waitForChatIdentityScope({ ...scope });
    await expect(waitForChatIdentityScope(testIdentityScope('bob'))).rejects.toThrow(
      'IDENTITY_SCOPE_STALE',
    );
    signOut();
    expect(waited).toEqual([scope.identityKey]);
  });
});

it('refuses shared storage only when identities are isolated', () => {
  const capability = 'files.writePastedText';
  const reason = 'LOCAL_IDENTITY_PHASE_RESTRICTED';
  const trpcDetails = { kind: 'local_identity_phase', reason, phase: '1A', capability };
  expect(() => rejectInLocalIdentityPhase1A(capability)).toThrow(
    expect.objectContaining({ code: reason, trpcDetails }),
  );
  expect(() => rejectInLocalIdentityPhase1A(capability, false)).not.toThrow();
});

it('derives the shared owner from the user, the kind and the organisation alone', () => {
  const cache = new SharedOwnerCache();
  const personal = cache.digestOf({ id: 'ann' });
  expect(cache.digestOf({ id: 'ann', isBiz: true, orgId: 'o' })).not.toBe(personal);
  expect(cache.digestOf({ id: 'ann', isBiz: false, orgId: 'ignored' })).toBe(personal);
  expect(() => cache.digestOf({ id: 'ann', isBiz: true })).toThrow('IDENTITY_UNVERIFIED');
});
