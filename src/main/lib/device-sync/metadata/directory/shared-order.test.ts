import path from 'node:path';
import { expect, test } from 'vitest';
import { closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { createLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { readProjectOrder, writeProjectOrder } from '#main/lib/data/projects/project-order.ts';
import { setProjectPin } from '#main/lib/data/sidebar/operations/project-moves.ts';
import {
  readLayout,
  readSidebarLayout,
  writeLayout,
} from '#main/lib/data/sidebar/sidebar-layout.ts';
import { writeSidebarSyncSetting } from '#main/lib/data/sidebar/sync-settings.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { setUpGateway } from '../../gateway/test/test-gateway.ts';
import { MetadataClient } from '../metadata-client.ts';
import { mergeOrders } from './merge-orders.ts';
import { syncSidebarOrder, syncSidebarSort } from './shared-order.ts';

/** The application on one of the user's computers. Only one runs at a time. */
class Computer {
  readonly #file: string;
  readonly #client: MetadataClient;
  requests: string[] = [];

  constructor(file: string, client: MetadataClient) {
    this.#file = file;
    this.#client = client;
  }

  async run<Result>(work: () => Result): Promise<Awaited<Result>> {
    initDatabase({ consume: () => connectDatabase(this.#file) });
    try {
      return await runWithTestIdentity(work);
    } finally {
      closeDatabase();
    }
  }

  arrange(recent: string[]): Promise<unknown> {
    return this.run(() => {
      const layout = readLayout();
      return writeLayout({ ...layout, orders: { ...layout.orders, recent } });
    });
  }

  readOrders(): Promise<SidebarLayout['orders']> {
    return this.run(() => readSidebarLayout().orders);
  }

  sort(change: Partial<SidebarLayout['sort']>): Promise<unknown> {
    return this.run(() => {
      const layout = readLayout();
      return writeLayout({ ...layout, preferences: { ...layout.preferences, ...change } });
    });
  }

  sync(latestRevision?: number): Promise<number | undefined> {
    return this.run(() => syncSidebarOrder(this.#options, latestRevision));
  }

  syncSort(isCurrent = false): Promise<SidebarLayout['sort']> {
    return this.run(async () => {
      await syncSidebarSort(this.#options, isCurrent);
      return readSidebarLayout().sort;
    });
  }

  get #options() {
    const call: MetadataClient['call'] = (request, schema) => {
      this.requests.push(request.method);
      return this.#client.call(request, schema);
    };
    return { client: { call }, scopeKey: 'scope' };
  }
}

const look = { icon: 'folder', iconColor: 'gray' } as const;

async function setUp() {
  const account = await setUpGateway();
  const client = new MetadataClient({ createSession: () => account.api });
  const { $client } = openTestDatabase();
  const copies = ['desk', 'laptop'].map((name) => path.join(temporaryDirectory(), name));
  for (const copy of copies) await $client.backup(copy);
  closeDatabase();
  const [desk, laptop] = copies.map((copy) => new Computer(copy, client)) as [Computer, Computer];
  return { desk, laptop };
}

test('two computers show their tasks and projects in the same order', async () => {
  const { desk, laptop } = await setUp();
  const home = await desk.run(() => {
    const { id } = createLocalProject({ ...look, name: 'Home', rootPaths: [] }).project;
    writeProjectOrder({ ...readProjectOrder(), manualOrder: [id] });
    return id;
  });
  await desk.arrange(['a', 'b']);
  await laptop.arrange(['x']);
  await desk.sync();
  await laptop.sync();
  await desk.sync();
  const recent = ['a', 'b', 'x'];
  expect(await desk.readOrders()).toMatchObject({ recent, projects: [home] });
  expect(await laptop.readOrders()).toMatchObject({ recent, projects: [`prj_${home}`] });

  // A change of the projects here keeps the places of the others.
  await laptop.run(() => {
    const { id: projectId } = createLocalProject({ ...look, name: 'Work', rootPaths: [] }).project;
    return setProjectPin({ projectId, pinned: true });
  });
  await laptop.sync();
  await desk.sync();
  expect((await desk.readOrders()).projects).toEqual([home]);

  // Both move a task before they hear of each other.
  await desk.arrange(['b', 'a', 'x']);
  await laptop.arrange(['a', 'x', 'b', 'new']);
  await desk.sync();
  const revision = await laptop.sync();
  await desk.sync(revision);
  const merged = await desk.readOrders();
  expect(merged.recent).toEqual((await laptop.readOrders()).recent);
  expect(merged.recent.toSorted()).toEqual(['a', 'b', 'new', 'x']);

  desk.requests = [];
  await desk.sync(revision);
  expect(desk.requests).toEqual([]);

  // A later version of the application has been here.
  const newer = { schemaVersion: 99, orders: {} };
  await desk.run(() => writeSidebarSyncSetting(testIdentityScope(), 'sidebarTaskLayout', newer));
  await desk.sync();
  await laptop.sync();
  expect((await laptop.readOrders()).recent).toEqual(merged.recent);
});

test('a sort mode that is chosen on one computer holds on the others', async () => {
  const { desk, laptop } = await setUp();
  await laptop.sort({ recent: 'manual' });
  await desk.syncSort();
  await laptop.syncSort();
  expect(await desk.syncSort()).toMatchObject({ recent: 'manual', projects: 'recency' });

  await desk.sort({ recent: 'name', projects: 'created' });
  await laptop.sort({ pinned: 'manual' });
  await desk.syncSort();
  const sort = { pinned: 'manual', projects: 'created', recent: 'name' };
  expect(await laptop.syncSort()).toEqual(sort);
  expect(await desk.syncSort()).toEqual(sort);
  desk.requests = [];
  await desk.syncSort(true);
  expect(desk.requests).toEqual([]);
});

test.each([
  ['a move here', ['b', 'a', 'c'], ['a', 'b', 'c'], ['b', 'a', 'c']],
  ['a move elsewhere', ['a', 'b', 'c'], ['c', 'a', 'b'], ['c', 'a', 'b']],
  ['different moves', ['c', 'a', 'b'], ['b', 'a', 'c'], ['c', 'b', 'a']],
  ['two additions', ['a', 'b', 'x', 'c'], ['a', 'b', 'c', 'y'], ['a', 'b', 'x', 'c', 'y']],
  ['a removal here', ['a', 'c'], ['c', 'a', 'b'], ['c', 'a']],
  ['a removal elsewhere', ['c', 'a', 'b'], ['a', 'c'], ['c', 'a']],
  ['a removal of all', [], ['b', 'a', 'c'], undefined],
])('%s: both sides keep what they have changed', (_case, ours, theirs, recent) => {
  const before = { recent: ['a', 'b', 'c'] };
  expect(mergeOrders(before, { recent: ours }, { recent: theirs })).toEqual({ recent });
});

test('lists that were never shared are joined', () => {
  const merged = mergeOrders({}, { recent: ['b', 'c'] }, { recent: ['a', 'b'], 'tasks:r': ['t'] });
  expect(merged).toEqual({ recent: ['a', 'b', 'c'], 'tasks:r': ['t'] });
});
