import { describe, expect, it } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { SelectiveReply, SelectiveTarget } from '#shared/data-import/selective-requests.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SelectivePreview } from '../plan/preview.ts';
import { buildSelectiveSourceGraph } from '../plan/source-graph.ts';
import { readSourceInventory } from '../plan/source-inventory.ts';
import { readTargets } from '../plan/targets.ts';
import { MigrationController } from './migration-controller.ts';
import { readOldDatabase } from './source-snapshot.ts';
import { company, me, OldDevice } from './test/device.ts';

function createController() {
  const device = new OldDevice(temporaryDirectory());
  device.fill(openTestDatabase().$client.name, ['a', 'b', 'c']);
  const world = { account: 'me', runningTask: false, refs: ['me', 'company'] };
  const { store, runtime } = device.start(getDatabase, { onChange: () => controller.announce() });
  const states: string[] = [];
  const controller = new MigrationController({
    store,
    runtime,
    async openPreview(id) {
      const inventory = readOldDatabase(device.roots.userData, (database) =>
        readSourceInventory(database),
      );
      const keys: Record<string, string> = { me, company };
      const targets = world.refs.map((targetRef) => ({ targetRef, identityKey: keys[targetRef]! }));
      const { account } = world;
      return {
        preview: new SelectivePreview({
          id,
          source: { graph: buildSelectiveSourceGraph('x', inventory), inventory, extensions: null },
          targets: readTargets({ claimantIdentityKey: me, targets }),
          targetViews: world.refs.map((targetRef) => ({ targetRef }) as SelectiveTarget),
          modeName: () => undefined,
        }),
        accountRef: account,
        telemetryAccountRef: null,
        assertAccount() {
          if (account !== world.account) throw new Error('IDENTITY_SCOPE_STALE');
        },
      };
    },
    getAccount: () => world.account,
    hasUnclaimedData: () => true,
    findRunningTask: () => (world.runningTask ? { chatId: 'now', name: 'Report' } : null),
    onChanged: ({ state }) => states.push(state),
  });
  return { controller, runtime, world, states };
}

type Kind = SelectiveReply['kind'];

function expectReply<Expected extends Kind>(reply: SelectiveReply, kind: Expected) {
  expect(reply).toMatchObject({ kind });
  return reply as Extract<SelectiveReply, { kind: Expected }>;
}

describe('the pages of the migration', () => {
  it('divide the chats among the accounts and follow the attempt', async () => {
    const { controller, runtime, states } = createController();
    const { view } = expectReply(await controller.request({ kind: 'open' }), 'preview');
    const { previewId } = view;
    const incomplete = await controller.request({ kind: 'confirm', previewId });
    expect(incomplete).toEqual({ kind: 'error', code: 'SELECTIVE_ASSIGNMENT_INCOMPLETE' });
    await controller.request({ kind: 'default', previewId, targetRef: 'me' });
    const items = [{ category: 'chats', id: 'b' }] as const;
    await controller.request({
      kind: 'assign',
      previewId,
      items: [...items],
      targetRef: 'company',
    });
    const { confirmation } = expectReply(
      await controller.request({ kind: 'review', previewId }),
      'review',
    );
    expect(confirmation.view.previewId).toBe(previewId);
    expect(confirmation.distribution.map(({ chats }) => chats)).toEqual([2, 1]);

    const started = await controller.request({ kind: 'confirm', previewId });
    const { status } = expectReply(started, 'status');
    expect(status).toMatchObject({ running: true, canCancel: true, state: 'preparing' });
    expect(await controller.request({ kind: 'open' })).toMatchObject({ kind: 'error' });
    await runtime.whenFinished();
    expect(controller.getStatus()).toMatchObject({ running: false, ready: true });
    expect(states.at(-1)).toBe('succeeded');
    const select = 'SELECT identity_key FROM chats ORDER BY id';
    expect(getDatabase().$client.prepare(select).pluck().all()).toEqual([me, company, me]);
  });

  it('continue a draft, but not that of another account', async () => {
    const { controller, world } = createController();
    const open = async () =>
      expectReply(await controller.request({ kind: 'open' }), 'preview').view;
    const { previewId } = await open();
    await controller.request({ kind: 'default', previewId, targetRef: 'company' });
    const closed = await controller.request({ kind: 'cancel', previewId, discardDraft: false });
    expect(closed).toMatchObject({ status: { deferred: true } });
    expect(await controller.request({ kind: 'review', previewId })).toMatchObject({
      code: 'SELECTIVE_PREVIEW_CLOSED',
    });
    const second = await open();
    expect(second.defaultTargetRef).toBe('company');
    world.refs = ['me'];
    const changed = await controller.request({ kind: 'review', previewId: second.previewId });
    expect(changed).toMatchObject({ code: 'SELECTIVE_TARGETS_CHANGED' });
    world.account = 'you';
    const stale = await controller.request({ kind: 'review', previewId: second.previewId });
    expect(stale).toMatchObject({ code: 'IDENTITY_SCOPE_STALE' });
    world.refs = ['me', 'company'];
    expect((await open()).defaultTargetRef).toBeNull();
  });

  it('wait for running tasks, and for the clean-up of a cancelled attempt', async () => {
    const { controller, runtime, world } = createController();
    world.runningTask = true;
    expect(await controller.request({ kind: 'open' })).toEqual({
      kind: 'error',
      code: 'SELECTIVE_TASKS_RUNNING',
      task: { chatId: 'now', name: 'Report' },
    });
    world.runningTask = false;
    world.refs = ['me'];
    const { view } = expectReply(await controller.request({ kind: 'open' }), 'preview');
    const { previewId } = view;
    const started = await controller.request({ kind: 'confirm', previewId });
    const { jobId } = expectReply(started, 'status').status;
    await controller.request({ kind: 'cancel_attempt', jobId: jobId! });
    expect(await controller.request({ kind: 'open' })).toEqual({ kind: 'retry_open' });
    expect(runtime.isRunning).toBe(false);
    expectReply(await controller.request({ kind: 'open', afterCleanup: true }), 'preview');
    expect(getDatabase().$client.prepare('SELECT * FROM chats').all()).toEqual([]);
  });
});
