import { randomUUID } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { testIdentityScope } from '#test/identity.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import { openTestDatabase } from '#test/database.ts';
import { IdentityClaimLedgerRepository } from './claim-ledger.ts';

const { identityKey } = testIdentityScope('me');
const digest = 'a'.repeat(64);
const otherDigest = 'b'.repeat(64);

function planOf(): SelectiveMigrationPlan {
  return {
    version: 2,
    sourceId: randomUUID(),
    accountRef: 'me',
    claimantIdentityKey: identityKey,
    targetDigest: digest,
    targetIdentities: [identityKey],
    cutoverAt: 5,
    chats: [],
    tasks: [],
  };
}

function bootstrapOf(trigger: 'awaiting_login' | 'first_login', manifestDigest = digest) {
  const claimant = trigger === 'first_login' ? { trigger, identityKey } : { trigger };
  return {
    version: 1 as const,
    planVersion: 1 as const,
    sourceId: '4b3f9a52-66f0-4f05-9c0e-0d1f5a1b2c3d',
    jobId: '0e8e5c8e-4f0a-4f5e-8f0e-1a2b3c4d5e6f',
    revision: 0,
    createdAt: 3,
    claimant,
    backup: { manifestDigest, manifestName: 'backup-manifest.json' as const },
    handoff: 'bootstrap' as 'bootstrap' | 'ledger',
  };
}

function openLedger() {
  const database = openTestDatabase();
  const ledger = new IdentityClaimLedgerRepository(database, () => {});
  const count = (table: string) =>
    database.$client.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  return { database, ledger, count };
}

const live = () => {};

describe('the ledger of claims', () => {
  it('publishes a job once everything is verified, and remembers what it took over', () => {
    const { ledger } = openLedger();
    ledger.registerSelective('1', planOf(), digest);
    expect(ledger.readAttempt('1')).toBeNull();
    const attempt = ledger.startAttempt('1', ['chats']);
    const items = ['chats/a', 'chats/b'].map((sourceKey) => ({ sourceKey, digest }));
    ledger.registerItems(attempt, 'chats', items);
    expect(() => ledger.ready(attempt)).toThrow('CLAIM_MANIFEST_REQUIRED');
    ledger.recordManifest(attempt, digest);

    const verify = (list: typeof items, signal?: AbortSignal) =>
      ledger.verifyItems(attempt, 'chats', list, live, signal);
    const wrong = [items[0]!, { sourceKey: 'chats/b', digest: otherDigest }];
    expect(() => verify(wrong)).toThrow('CLAIM_ITEM_MISMATCH');
    expect(() => verify(items, AbortSignal.abort())).toThrow('CLAIM_INTERRUPTED');
    // Neither attempt has marked the first item.
    verify([items[0]!]);
    expect(() => verify([items[0]!])).toThrow('CLAIM_ITEM_MISMATCH');
    expect(() => ledger.ready(attempt)).toThrow('CLAIM_ITEMS_INCOMPLETE');
    expect(() => ledger.publish(attempt)).toThrow('CLAIM_ITEMS_INCOMPLETE');
    verify([items[1]!]);
    ledger.ready(attempt);
    expect(ledger.wasClaimed('chats', 'chats/a')).toBe(false);
    ledger.publish(attempt);
    expect(ledger.wasClaimed('chats', 'chats/a')).toBe(true);
    expect(ledger.wasClaimed('cron', 'chats/a')).toBe(false);
    expect(ledger.readAttempt('1')).toEqual({ jobId: '1', identityKey, state: 'published' });
  });

  it('clears what an unfinished selective job has left, and nothing else', () => {
    const { ledger, count } = openLedger();
    ledger.registerSelective('1', planOf(), digest);
    const attempt = ledger.startAttempt('1', ['chats']);
    ledger.registerItems(attempt, 'chats', [{ sourceKey: 'chats/a', digest }]);
    expect(() => ledger.registerSelective('1', planOf(), digest)).toThrow('ALREADY_PREPARED');
    expect(() => ledger.registerSelective('2', planOf(), digest)).toThrow('CANDIDATE_NOT_EMPTY');

    ledger.prepareNewSelectiveJob();
    expect(() => ledger.assertAttempt(attempt)).toThrow('CLAIM_ATTEMPT_STALE');
    const tables = ['jobs', 'items', 'components'].map((name) => `identity_claim_${name}`);
    expect([...tables, 'legacy_migration_sources'].map(count)).toEqual([0, 0, 0, 0]);

    ledger.registerBootstrap(bootstrapOf('awaiting_login'));
    expect(() => ledger.prepareNewSelectiveJob()).toThrow('CLAIM_BOOTSTRAP_LEDGER_CONFLICT');
    expect(count('identity_claim_jobs')).toBe(1);
  });

  it('gives the job of an earlier release to the first identity that signs in', () => {
    const { ledger, count } = openLedger();
    const record = bootstrapOf('awaiting_login');
    const { jobId } = record;
    expect(() => ledger.registerBootstrap({ ...record, backup: null })).toThrow('BACKUP_REQUIRED');
    ledger.registerBootstrap(record);
    ledger.registerBootstrap(record);
    expect(count('identity_claim_jobs')).toBe(1);
    expect(() => ledger.registerBootstrap(bootstrapOf('awaiting_login', otherDigest))).toThrow(
      'CLAIM_BOOTSTRAP_LEDGER_CONFLICT',
    );

    ledger.claimFirstLogin(jobId, identityKey);
    ledger.claimFirstLogin(jobId, testIdentityScope('you').identityKey);
    expect(ledger.requireJob(jobId)).toMatchObject({
      claimantIdentityKey: identityKey,
      state: 'claimed',
    });
    expect(() => ledger.verifyBootstrap(record)).toThrow('CLAIM_BOOTSTRAP_LEDGER_CONFLICT');
    ledger.verifyBootstrap({ ...record, handoff: 'ledger' });

    // Unlike a selective job, it can be attempted again, and its items verified again.
    const first = ledger.startAttempt(jobId, ['chats']);
    ledger.suspend(first, 'needs_attention');
    const second = ledger.startAttempt(jobId, ['chats']);
    expect(() => ledger.assertAttempt(first)).toThrow('CLAIM_ATTEMPT_STALE');
    const items = [{ sourceKey: 'chats/a', digest }];
    ledger.registerItems(second, 'chats', items);
    for (let time = 0; time < 2; time += 1) ledger.verifyItems(second, 'chats', items, live);
  });
});
