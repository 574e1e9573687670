import { describe, expect, it } from 'vitest';
import { OneShot } from '#shared/async/one-shot.ts';
import { testIdentityScope } from '#test/identity.ts';
import type { ClaimAttempt } from '../ledger/claim-ledger.ts';
import { ClaimIoDrain } from './io-drain.ts';
import {
  type ClaimAuthorization,
  ClaimPermitAuthority,
  type ClaimTargets,
} from './permit-authority.ts';

const [me, company] = ['me', 'company'].map((name) => testIdentityScope(name).identityKey) as [
  string,
  string,
];

function createAuthority(attemptId?: string) {
  const world = {
    now: 0,
    attempt: { jobId: '1', identityKey: me, attemptId, state: 'preparing' } as ClaimAttempt,
    targets: { identityKeys: [me, company], planDigest: 'plan' } as ClaimTargets,
    authorization: {
      identityKey: me,
      identityVersion: 1,
      authorizationId: 'a',
      validUntil: 100_000,
    } as ClaimAuthorization,
    claim: new AbortController(),
  };
  const permits = new ClaimPermitAuthority({
    signal: world.claim.signal,
    isDirect: false,
    now: () => world.now,
    readAuthorization: () => world.authorization,
    readCurrent: () => world,
  });
  return { world, permits };
}

describe('permits', () => {
  it('of a signed-in identity last a minute, and no longer than its authorization', () => {
    const { world, permits } = createAuthority('attempt');
    const permit = permits.issue('1', ['chats']);
    world.now = 59_000;
    permits.renew(permit, 'chats');
    world.now = 99_999;
    expect(permits.assert(permit, 'chats').identityKey).toBe(me);
    world.now = 100_000;
    // The renewal did not go beyond the authorization, and a longer one comes too late.
    world.authorization = { ...world.authorization, validUntil: 900_000 };
    expect(() => permits.renew(permit, 'chats')).toThrow('CLAIM_PERMIT_EXPIRED');
    const next = permits.issue('1', ['chats']);
    world.authorization = { ...world.authorization, authorizationId: 'b' };
    expect(() => permits.assert(next, 'chats')).toThrow('CLAIM_PERMIT_STALE');
    world.authorization = { ...world.authorization, validUntil: NaN };
    expect(() => permits.assert(next, 'chats')).toThrow('CLAIM_AUTHORIZATION_EXPIRED');
    expect(() => permits.assertSelectiveClaimant(next, 'chats')).toThrow('CLAIM_PERMIT_INVALID');
  });

  it('cover the components and the identity that they name', () => {
    const { world, permits } = createAuthority();
    const job = permits.issue('1', ['chats', 'cron']);
    const target = permits.issueTargetPermit('1', company, ['chats'], job);
    expect(permits.assertSelectiveClaimant(target, 'chats').identityKey).toBe(company);
    expect(() => permits.assert(target, 'cron')).toThrow('CLAIM_PERMIT_INVALID');
    expect(() => permits.issueTargetPermit('1', me, ['chats'], target)).toThrow('PERMIT_INVALID');
    const stranger = testIdentityScope('stranger').identityKey;
    expect(() => permits.issueTargetPermit('1', stranger, ['chats'])).toThrow('NOT_AUTHORIZED');

    const files = permits.beginFileOperation(target, 'chats', { assertExclusive() {} });
    expect(permits.beginFileOperation(job, 'cron', { assertExclusive() {} })).toBeNull();
    world.targets = { ...world.targets, identityKeys: [me] };
    expect(() => files?.assertLive()).toThrow('CLAIM_TARGET_AUTHORIZATION_STALE');
    permits.assert(job, 'chats');
    world.attempt = { ...world.attempt, state: 'paused' };
    expect(() => permits.assert(job, 'chats')).toThrow('CLAIM_ATTEMPT_STALE');
  });

  it('end with the permit that they were derived from', () => {
    const { world, permits } = createAuthority();
    const job = permits.issue('1', ['chats']);
    const target = permits.issueTargetPermit('1', company, ['chats'], job);
    const watched = permits.watchCancellation(target);
    permits.revoke(job, 'revoked');
    expect(watched.reason).toBe('revoked');
    expect(() => permits.assert(target, 'chats')).toThrow('CLAIM_PERMIT_INVALID');
    expect(() => permits.watchCancellation(target)).toThrow('CLAIM_PERMIT_INVALID');

    const other = permits.issue('1', ['chats']);
    world.claim.abort();
    expect(() => permits.assert(other, 'chats')).toThrow('CLAIM_INTERRUPTED');
  });
});

it('cleans up when the last file operation has ended, and never beside one that may still write', async () => {
  const createDrain = () => {
    const log: string[] = [];
    const drain = new ClaimIoDrain<string>({
      assert() {},
      assertLive() {},
      checkpoint: (key) => log.push(`checkpoint ${key}`),
      cleanup: async () => void log.push('clean-up'),
    });
    return { log, drain };
  };
  const { log, drain } = createDrain();
  const [first, second] = [new OneShot(), new OneShot()];
  const running = [
    drain.operation('a', async (io) => {
      await first.promise;
      io.checkpoint();
    }),
    drain.operation('b', () => second.promise),
  ];
  await drain.dispose();
  first.resolve();
  await running[0];
  expect(log).toEqual(['checkpoint a']);
  second.reject(new Error('The disk is full'));
  await expect(running[1]).rejects.toThrow('The disk is full');
  expect(log).toEqual(['checkpoint a', 'clean-up']);

  const unconfirmed = createDrain();
  const failed = unconfirmed.drain.operation('a', async () => {
    throw new Error('SELECTIVE_IO_DRAIN_UNCONFIRMED');
  });
  await expect(failed).rejects.toThrow('SELECTIVE_IO_DRAIN_UNCONFIRMED');
  await unconfirmed.drain.dispose();
  expect(unconfirmed.log).toEqual([]);
});
