import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeDashboardSource } from '#main/lib/dashboards/storage/snapshots.ts';
import {
  listDashboardMigrationItems,
  planBrandMigration,
  planDashboardMigration,
  planReferenceKitMigration,
} from './migration-plans.ts';

const [first, second] = ['a', 'b'].map((digit) => `0195c0de-0000-4000-8000-00000000000${digit}`);

function setUp() {
  const directory = temporaryDirectory();
  const source = { sdkRoot: path.join(directory, 'home'), userData: path.join(directory, 'data') };
  const context = { source, signal: new AbortController().signal, extensionIds: [first!] };
  return { context, inHome: (...names: string[]) => path.join(source.sdkRoot, ...names) };
}

test('takes the brand memory and the reference kits along from where they are', async () => {
  const { context, inHome } = setUp();
  const { userData } = context.source;
  const earlier = path.join(userData, 'profile-data', 'zevudazevud', 'brand-dna');
  expect(await planReferenceKitMigration(context)).toEqual([]);
  mkdirSync(inHome('brand-dna'), { recursive: true });
  mkdirSync(inHome('reference-kits'));
  expect(await planBrandMigration(context)).toMatchObject([{ from: earlier }]);
  writeFileSync(inHome('brand-dna', 'brand.json'), '{}');
  expect(await planBrandMigration(context)).toMatchObject([{ from: inHome('brand-dna') }]);
  expect(await planReferenceKitMigration(context)).toMatchObject([
    { from: inHome('reference-kits'), exclude: ['.staging'] },
  ]);
  const aborted = { ...context, signal: AbortSignal.abort() };
  await expect(planBrandMigration(aborted)).rejects.toThrow('aborted');
});

test('takes only the selected dashboards along, with their records and tasks', async () => {
  const { context, inHome } = setUp();
  expect(await planDashboardMigration(context)).toEqual([]);
  for (const [id, name] of [
    [first!, 'Sales'],
    [second!, 'Costs'],
  ] as const) {
    const content = { blocks: [{ type: 'text' as const, text: 'All is well' }] };
    await writeDashboardSource(inHome('dashboards', id), { name, content });
  }
  const metadata = {
    id: first,
    revision: 1,
    chatId: 'chat',
    subChatId: 'chat',
    scheduledTaskId: 't',
  };
  writeFileSync(inHome('dashboards', first!, '.client.json'), JSON.stringify(metadata));
  const folder = {
    from: inHome('dashboards', first!),
    resource: 'dashboards',
    relativeTarget: first,
  };
  expect(await planDashboardMigration(context)).toEqual([folder]);

  mkdirSync(inHome('dashboards/.registry'));
  for (const name of [`${second}.json`, `${first}.json`, 'notes.txt']) {
    writeFileSync(inHome('dashboards/.registry', name), '{}');
  }
  expect(await planDashboardMigration(context)).toEqual([
    folder,
    {
      from: inHome('dashboards/.registry'),
      resource: 'dashboards',
      relativeTarget: '.registry',
      exclude: [`${second}.json`, 'notes.txt'],
    },
  ]);
  expect(await planDashboardMigration({ ...context, extensionIds: [] })).toEqual([]);

  const { items } = await listDashboardMigrationItems(context);
  expect(items).toEqual([
    expect.objectContaining({ title: 'Sales', memberChatIds: ['chat'], memberTaskIds: ['t'] }),
    expect.objectContaining({ title: 'Costs', memberChatIds: [], memberTaskIds: [] }),
  ]);
  expect(items[0]!.updatedAt).toBeGreaterThan(Date.now() - 60_000);
});
