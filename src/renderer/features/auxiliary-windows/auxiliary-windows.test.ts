import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { pollArtifactSnapshot } from './lower-half/artifact-snapshot-poller.ts';
import { seedLowerHalfLayout } from './lower-half/layout-seeding.ts';
import { appSurfaceKeysOf } from './lower-half/surface-keys.ts';

it('adds new modules to a stored layout and leaves a complete one alone', () => {
  const one = seedLowerHalfLayout(undefined, [{ id: 'a' }]);
  expect(one).toMatchObject({ root: { activeModuleId: 'a' }, chrome: { showTabBar: false } });
  expect(seedLowerHalfLayout(one, [{ id: 'a' }])).toBe(one);
  const two = seedLowerHalfLayout(one, [{ id: 'b' }, { id: 'a' }]);
  expect(two.root?.moduleIds).toEqual(['a', 'b']);
  expect(seedLowerHalfLayout(undefined, []).root?.activeModuleId).toBeNull();
});

it('names the views of an application by their module', () => {
  const config = { appId: 'notes', sessionId: '' };
  expect(appSurfaceKeysOf('scope', { id: 'm', config })).toMatchObject({
    viewId: 'scope:m:view',
    sessionId: 'scope:m:session',
  });
  expect(appSurfaceKeysOf('scope', { id: 'm' })).toBeUndefined();
});

it('keeps polling after a failure, and drops an answer for an earlier identity', async () => {
  let calls = 0;
  let isCurrent = true;
  const seen: number[] = [];
  const stop = pollArtifactSnapshot({
    chatId: 'chat',
    subChatId: 'sub',
    async query() {
      calls += 1;
      if (calls === 1) throw new Error('busy');
      if (calls === 3) isCurrent = false;
      return { files: [calls], presentedPaths: [] };
    },
    isCurrent: () => isCurrent,
    onSnapshot: ({ files }) => seen.push(...files),
    log,
    intervalMs: 1,
  });
  await eventually(() => calls).toBe(3);
  expect(seen).toEqual([2]);
  stop();
});
