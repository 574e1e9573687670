import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { LegacyTambloMigration, type LegacyTambloStore } from './migration-chain.ts';
import {
  occupiedKey,
  planLegacyTambloPairingRewrite,
  planLegacyTambloRewrite,
} from './rewrite-plans.ts';

const corpConfig = { brandId: 'harbour', clientId: 'app-1' };
const sessions = [
  { chatId: 'own', robotCode: ' app-1 ' },
  { chatId: 'other', robotCode: 'app-2' },
  { chatId: 'unknown', robotCode: ' ' },
];

it('moves the chats of the organisation robot, and those that can belong to no other', () => {
  const input = { brandId: 'harbour', corpConfig, sessions };
  expect(planLegacyTambloRewrite({ ...input, openConfigExists: true })).toEqual({
    status: 'planned',
    rewriteChatIds: ['own'],
    counts: { tier1: 1, tier2: 0, skippedOrphanRobotCode: 1, skippedNoRobotCodeOpenConfig: 1 },
  });
  const alone = planLegacyTambloRewrite({ ...input, openConfigExists: false });
  expect(alone.rewriteChatIds).toEqual(['own', 'unknown']);
});

it.each([
  [{ brandId: undefined }, 'skipped-no-brand'],
  [{ corpConfig: undefined }, 'skipped-no-corp-config'],
  [{ brandId: 'lighthouse' }, 'skipped-brand-mismatch'],
  [{ doneBrandId: 'harbour' }, 'skipped-already-done'],
])('moves no chats with %j', (change, status) => {
  const input = { brandId: 'harbour', corpConfig, sessions, openConfigExists: false, ...change };
  expect(planLegacyTambloRewrite(input)).toMatchObject({ status, rewriteChatIds: [] });
});

it('moves pairings of the organisation robot and deletes those that exist there', () => {
  const rows = [
    { pairingId: 'moved', robotId: 'app-1', bindingKey: 'ann' },
    { pairingId: 'double', robotId: 'app-1', bindingKey: 'bob' },
    { pairingId: 'foreign', robotId: 'app-2', bindingKey: 'ann' },
  ];
  const corpOccupiedKeys = new Set([occupiedKey('app-1', 'bob')]);
  const input = { brandHit: true, corpClientId: 'app-1', rows, corpOccupiedKeys };
  expect(planLegacyTambloPairingRewrite(input)).toEqual({
    status: 'planned',
    rewritePairingIds: ['moved'],
    deletePairingIds: ['double'],
    skippedOrphanRobotId: 1,
  });
  const { status } = planLegacyTambloPairingRewrite({ ...input, brandHit: false });
  expect(status).toBe('skipped-no-brand');
});

function createStore(brandId: string | undefined) {
  const data = {
    brandId,
    open: true,
    corp: undefined as typeof corpConfig | undefined,
    done: undefined as string | undefined,
    moved: [] as string[],
  };
  const store: LegacyTambloStore = {
    readBrandId: () => data.brandId,
    readCorpConfig: () => data.corp,
    hasOpenConfig: () => data.open,
    async moveOpenConfig() {
      data.open = false;
      data.corp = corpConfig;
      return true;
    },
    readDoneBrandId: () => data.done,
    saveDoneBrandId: (done) => void (data.done = done),
    listChats: () => sessions,
    rewriteChats: (ids) => void data.moved.push(...ids),
    listPairings: () => [{ pairingId: 'pairing', robotId: 'app-1', bindingKey: 'ann' }],
    readCorpOccupiedKeys: () => new Set(),
    changePairings: ({ rewrite }) => void data.moved.push(...rewrite),
  };
  return { data, store };
}

it('moves settings, chats and pairings once an organisation with a brand signs in', async () => {
  const { data, store } = createStore(undefined);
  const migration = new LegacyTambloMigration(store, silentLogger);
  await migration.runMigrationChain();
  expect(data.moved).toEqual([]);
  data.brandId = 'harbour';
  migration.ensureMigrationChain();
  await expect.poll(() => data.moved).toEqual(['own', 'unknown', 'pairing']);
  expect(data).toMatchObject({ open: false, done: 'harbour' });
});

it('reports a failed step once and still ends', async () => {
  const errors: string[] = [];
  const { store } = createStore('harbour');
  store.moveOpenConfig = () => Promise.reject(new Error('disk full'));
  const log = { ...silentLogger, error: (message: string) => void errors.push(message) };
  await new LegacyTambloMigration(store, log).runMigrationChain();
  expect(errors).toEqual(['corp-tamblo startup migration/rewrite threw unexpectedly']);
});
