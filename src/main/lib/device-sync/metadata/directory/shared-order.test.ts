import path from 'node:path';
import { expect, test } from 'vitest';
import { closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { createLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { readProjectOrder, writeProjectOrder } from '#main/lib/data/projects/project-order.ts';
import {
  readLayout,
  readSidebarLayout,
  writeLayout,
} from '#main/lib/data/sidebar/sidebar-layout.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { setUpGateway } from '../../gateway/test/test-gateway.ts';
import { MetadataClient } from '../metadata-client.ts';
import { mergeOrders, syncSidebarOrder } from './shared-order.ts';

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

  sync(latestRevision?: number): Promise<number | undefined> {
    const call: MetadataClient['call'] = (request, schema) => {
      this.requests.push(request.method);
      return this.#client.call(request, schema);
    };
    const options = { client: { call }, scopeKey: 'scope' };
    return this.run(() => syncSidebarOrder(options, latestRevision));
  }
}

test('two computers show their tasks and projects in the same order', async () => {
  const account = await setUpGateway();
  const client = new MetadataClient({ createSession: () => account.api });
  const { $client } = openTestDatabase();
  const copies = ['desk', 'laptop'].map((name) => path.join(temporaryDirectory(), name));
  for (const copy of copies) await $client.backup(copy);
  closeDatabase();
  const [desk, laptop] = copies.map((copy) => new Computer(copy, client)) as [Computer, Computer];

  const home = await desk.run(() => {
    const fields = { name: 'Home', icon: 'folder', iconColor: 'gray' } as const;
    const { id } = createLocalProject({ ...fields, rootPaths: [] }).project;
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
});

test('a list is taken from the computer that has changed it', () => {
  const agreed = { recent: ['a', 'b'], pinned: ['task:p'], projects: ['q'] };
  const local = { recent: ['b', 'a'], projects: ['q'] };
  const shared = { recent: ['a', 'b'], pinned: ['task:p'], projects: ['r', 'q'], 'tasks:r': ['t'] };
  expect(mergeOrders(agreed, local, shared)).toEqual({
    recent: ['b', 'a'],
    projects: ['r', 'q'],
    'tasks:r': ['t'],
  });
});
