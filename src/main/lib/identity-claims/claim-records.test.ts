import { expect, it } from 'vitest';
import { claimBootstrapSchema } from './claim-records.ts';

const record = {
  version: 1,
  planVersion: 1,
  sourceId: '7b0c8f0e-6f0a-4c1e-9a55-0d5d1f0a1b2c',
  jobId: '12',
  revision: 0,
  createdAt: 1,
  claimant: { trigger: 'first_login', identityKey: 'v2:["main","personal","7",null]' },
  backup: { manifestDigest: 'a'.repeat(64), manifestName: 'backup-manifest.json' },
  handoff: 'ledger',
};

it.each([
  [{}, true],
  [{ backup: null, claimant: { trigger: 'awaiting_login' } }, true],
  [{ jobId: '012' }, false],
  [{ backup: { ...record.backup, manifestName: '../manifest.json' } }, false],
  [{ claimant: { ...record.claimant, trigger: 'awaiting_login' } }, false],
  [{ claimant: { ...record.claimant, identityKey: 'v2:["main", "personal","7",null]' } }, false],
  [{ note: '' }, false],
])('judges a bootstrap record with %j', (change, isValid) => {
  expect(claimBootstrapSchema.safeParse({ ...record, ...change }).success).toBe(isValid);
});
