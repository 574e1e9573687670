import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { observeMetadataWrites } from '../db/metadata-write.ts';
import { readSidebarLayout } from './sidebar-layout.ts';
import { readSidebarPinnedSessionIds, writeSidebarSyncSetting } from './sync-settings.ts';

it('stores the pins of another device once', () => {
  openTestDatabase();
  const owner = testIdentityScope();
  let writes = 0;
  const stop = observeMetadataWrites(getDatabase(), () => (writes += 1));
  const layout = {
    schemaVersion: 2,
    revision: 4,
    pinnedByScope: { default: { pinnedTaskIds: ['a', 'b'] } },
  };
  writeSidebarSyncSetting(owner, 'sidebarTaskLayout', layout);
  writeSidebarSyncSetting(owner, 'sidebarTaskLayout', layout);
  stop();
  expect(writes).toBe(1);
  expect(readSidebarPinnedSessionIds(owner, ['b', 'c'])).toEqual(new Set(['b']));
  expect(readSidebarPinnedSessionIds(testIdentityScope('bob'), ['b'])).toEqual(new Set());
  expect(runWithTestIdentity(readSidebarLayout)).toMatchObject({
    revision: 4,
    pinnedTaskIds: ['a', 'b'],
  });
});
