import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { DashboardContent } from '#shared/dashboards/content.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type DashboardDisk, localDisk } from './disk.ts';
import { executeDashboardStorage } from './execute-storage.ts';
import { LocalDashboardRepository } from './repository.ts';
import { writeDashboardSource } from './snapshots.ts';
import type { DashboardPublication, DashboardStorageFailure } from './types.ts';

const taskId = '0195c0de-0000-7000-8000-000000000001';

function contentWith(text: string): DashboardContent {
  return { blocks: [{ type: 'text', text }] };
}

function setUp() {
  const directory = temporaryDirectory();
  const root = path.join(directory, 'dashboards');
  const workspace = path.join(directory, 'workspace');
  mkdirSync(workspace);
  const guard = { root, assertActive: () => {}, workspaces: [workspace] };
  const repository = new LocalDashboardRepository({
    root,
    assertActive: guard.assertActive,
    log: silentLogger,
  });
  let sources = 0;
  const writeSource = async (text: string, previous?: string): Promise<string> => {
    const source = path.join(workspace, `source-${(sources += 1)}`);
    await writeDashboardSource(source, { name: 'Sales', content: contentWith(text) }, previous);
    return source;
  };
  const create = async (text = 'first'): Promise<DashboardPublication> =>
    succeed(
      await executeDashboardStorage({ operation: 'create', dir: await writeSource(text) }, guard),
    );
  return { root, workspace, guard, repository, writeSource, create };
}

function succeed<Result>(result: Result | DashboardStorageFailure): Result {
  expect(result).toMatchObject({ ok: true });
  return result as Result;
}

/** Stops for good at the given change, as a killed application does. A removal stops halfway. */
function diskKilledAt(stop: number): { disk: DashboardDisk; isKilled: () => boolean } {
  let changes = 0;
  const change = async (work: () => Promise<void>, half?: () => void): Promise<void> => {
    changes += 1;
    if (changes < stop) return work();
    if (changes === stop) half?.();
    throw new Error('killed');
  };
  return {
    isKilled: () => changes >= stop,
    disk: {
      createDirectory: (directory) => change(() => localDisk.createDirectory(directory)),
      createFile: (file, data) =>
        change(
          () => localDisk.createFile(file, data),
          () => writeFileSync(file, data.slice(0, 1)),
        ),
      rename: (from, to) => change(() => localDisk.rename(from, to)),
      remove: (entry) =>
        change(
          () => localDisk.remove(entry),
          () => rmSync(path.join(entry, 'manifest.json'), { force: true }),
        ),
    },
  };
}

test('keeps a dashboard whole if the application is killed at any change to the disk', async () => {
  const { root, guard, repository, writeSource, create } = setUp();
  const { dashboard_id: id } = await create();
  await repository.updateSetting(id, { operation: 'set', key: 'name', value: 'Mine' });
  const outcomes = new Set<string>();

  for (let stop = 1, isKilled = true; isKilled; stop += 1) {
    const before = succeed(await executeDashboardStorage({ operation: 'status', id }, guard));
    const { version } = before.data;
    const text = `update ${stop}`;
    const dir = await writeSource(text);
    const killed = diskKilledAt(stop);
    const update = { operation: 'update', id, dir, expectedVersion: version } as const;
    await executeDashboardStorage(update, guard, killed.disk).catch(() => {});
    isKilled = killed.isKilled();
    // The next start may be killed too.
    const restart = diskKilledAt(1 + (stop % 3));
    await executeDashboardStorage({ operation: 'status', id }, guard, restart.disk);

    const [item, ...others] = await repository.list();
    expect(others).toEqual([]);
    const content = await repository.content(item!);
    const after = succeed(await executeDashboardStorage({ operation: 'status', id }, guard));
    const isNew = JSON.stringify(content) === JSON.stringify(contentWith(text));
    expect(after.data.version).toBe(isNew ? version + 1 : version);
    expect(after.data.updated_at).toBe(item!.updatedAt);
    expect(await repository.settings(id)).toEqual({ name: 'Mine' });
    expect(readdirSync(root).sort()).toEqual(['.registry', id]);
    expect(readdirSync(path.join(root, '.registry'))).toEqual([`${id}.json`]);
    outcomes.add(`${isKilled ? 'killed' : 'finished'}: ${isNew ? 'new' : 'old'}`);
  }
  expect([...outcomes].sort()).toEqual(['finished: new', 'killed: new', 'killed: old']);
}, 60_000);

test('leaves no part of a new dashboard if the application is killed while it is created', async () => {
  const { root, guard, repository, writeSource } = setUp();
  mkdirSync(root);
  let known = 0;
  for (let stop = 1, isKilled = true; isKilled; stop += 1) {
    const killed = diskKilledAt(stop);
    const create = { operation: 'create', dir: await writeSource(`new ${stop}`) } as const;
    await executeDashboardStorage(create, guard, killed.disk).catch(() => {});
    isKilled = killed.isKilled();
    const ids = (await repository.list()).map(({ id }) => id).sort();
    expect([known, known + 1]).toContain(ids.length);
    known = ids.length;
    const { data } = succeed(await executeDashboardStorage({ operation: 'list' }, guard));
    expect(data.map(({ id }) => id).sort()).toEqual(ids);
    expect(readdirSync(root).filter((name) => name !== '.registry')).toEqual(ids);
  }
  expect(known).toBeGreaterThan(1);
}, 60_000);

test('reports success if only the clean-up has failed', async () => {
  const { guard, repository, writeSource } = setUp();
  const disk: DashboardDisk = {
    ...localDisk,
    remove: () => Promise.reject(new Error('The disk is busy')),
  };
  const create = { operation: 'create', dir: await writeSource('first') } as const;
  succeed(await executeDashboardStorage(create, guard, disk));
  expect(await repository.list()).toHaveLength(1);
});

test('carries on from a dashboard with lost and large snapshots', async () => {
  const { writeSource } = setUp();
  let folder = await writeSource('0');
  for (let count = 1; count < 5; count += 1) folder = await writeSource(`${count}`, folder);
  const list = (directory: string) => readdirSync(path.join(directory, 'data/snapshots')).sort();
  const names = list(folder);
  const [lost, ...large] = names.map((name) => path.join(folder, 'data/snapshots', name));
  rmSync(lost!);
  for (const file of large) truncateSync(file, 30 * 1024 ** 2);
  expect(list(await writeSource('last', folder))).toEqual([...names.slice(-2), expect.anything()]);
});

test('accepts one of two updates that are based on the same version', async () => {
  const { guard, repository, writeSource, create } = setUp();
  const { dashboard_id: id, version: expectedVersion } = await create();
  const update = (dir: string) =>
    executeDashboardStorage({ operation: 'update', id, dir, expectedVersion }, guard);
  const names = ['second', 'third'];
  const sources = [await writeSource(names[0]!), await writeSource(names[1]!)];
  const results = await Promise.all(sources.map(update));
  const accepted = results.findIndex(({ ok }) => ok);
  expect(results[accepted]).toMatchObject({ ok: true, version: 2 });
  expect(results[1 - accepted]).toEqual({
    ok: false,
    error: {
      code: 'version_conflict',
      message: '看板版本已变化，请重新获取最新版本后再更新',
      recoverable: true,
    },
  });
  const content = await repository.content(await repository.get(id));
  expect(content).toEqual(contentWith(names[accepted]!));
});

test('finds a dashboard by any form of its id', async () => {
  const { guard, create } = setUp();
  const { dashboard_id: id } = await create();
  const plain = id.replaceAll('-', '');
  const read = (given: string) =>
    executeDashboardStorage({ operation: 'status', id: given }, guard);
  for (const form of [id, plain, id.toUpperCase(), `{${id}}`]) {
    expect(await read(form)).toMatchObject({ ok: true, data: { id, version: 1 } });
  }
  for (const [form, code] of [
    [plain.slice(1), 'invalid_dashboard_id'],
    [`${plain}0`, 'invalid_dashboard_id'],
    ['../escape', 'invalid_dashboard_id'],
    [taskId, 'not_found'],
  ]) {
    expect(await read(form!)).toMatchObject({ ok: false, error: { code } });
  }
});

test('mounts only the scheduled task that the application has attached', async () => {
  const { root, guard, repository, create } = setUp();
  const { dashboard_id: id } = await create();
  const mount = (expectedVersion: number) =>
    executeDashboardStorage({ operation: 'mountTask', id, taskId, expectedVersion }, guard);
  const unconfirmed = { ok: false, error: { code: 'client_task_binding_unconfirmed' } };
  expect(await mount(1)).toMatchObject(unconfirmed);
  const item = await repository.attachTask(await repository.get(id), null, () => {});
  expect(await mount(1)).toMatchObject(unconfirmed);
  await repository.attachTask(item, taskId, () => {});

  const binding = { ok: true, dashboard_id: id, scheduled_task_id: taskId, version: 2 };
  const conflict = { code: 'version_conflict', message: '看板版本已变化', recoverable: true };
  // Either may come first.
  const results = await Promise.all([mount(1), mount(1)]);
  expect(results).toEqual(expect.arrayContaining([binding, { ok: false, error: conflict }]));
  expect(await mount(2)).toEqual({ ...binding, status: 'no_change' });

  const record = path.join(root, '.registry', `${id}.json`);
  const stored = JSON.parse(readFileSync(record, 'utf8')) as object;
  for (const version of [0, 1.5]) {
    writeFileSync(record, JSON.stringify({ ...stored, version }));
    expect(await mount(2)).toMatchObject({ ok: false, error: { code: 'invalid_registry' } });
  }
});

test('copies a dashboard for an edit, and publishes the changed copy', async () => {
  const { workspace, guard, repository, create } = setUp();
  const { dashboard_id: id } = await create('</script><b>');
  await repository.updateSetting(id, { operation: 'set', key: 'name', value: 'Mine' });
  const out = path.join(workspace, 'copy');
  const fetched = succeed(await executeDashboardStorage({ operation: 'fetch', id, out }, guard));
  expect(fetched.inventory.map((file) => file.path).sort()).toEqual([
    'data/index.js',
    expect.stringMatching(/^data\/snapshots\/.*\.js$/),
    'manifest.json',
  ]);
  for (const wrong of [out, 'relative', path.join(workspace, '../elsewhere')]) {
    const result = await executeDashboardStorage({ operation: 'fetch', id, out: wrong }, guard);
    expect(result).toMatchObject({ ok: false, error: { code: 'invalid_output' } });
  }

  const snapshot = path.join(
    out,
    fetched.inventory.find(({ path: file }) => /shots/.test(file))!.path,
  );
  expect(readFileSync(snapshot, 'utf8')).toContain(String.raw`\u003c/script>\u003cb>`);
  // An agent may write the character as it is.
  writeFileSync(snapshot, readFileSync(snapshot, 'utf8').replaceAll(String.raw`\u003c`, '<'));
  writeFileSync(path.join(out, 'manifest.json'), '{"name": "Sales", "tags": ["weekly"]}');
  const code = 'for (let i = 0; i < 3; i += 1) draw(i);';
  writeFileSync(path.join(out, 'data/draw.js'), code);
  writeFileSync(path.join(out, '.client.json'), '{}');
  const update = { operation: 'update', id, dir: out, expectedVersion: fetched.version } as const;
  succeed(await executeDashboardStorage(update, guard));
  const item = await repository.get(id);
  expect(item).toMatchObject({ tags: ['weekly'], status: 'ready' });
  expect(await repository.content(item)).toEqual(contentWith('</script><b>'));
  expect(await repository.settings(id)).toEqual({ name: 'Mine' });
  expect(readFileSync(path.join(repository.directory(id), 'data/draw.js'), 'utf8')).toBe(code);
  const [file] = readdirSync(path.join(repository.directory(id), 'data/snapshots'));
  const stored = path.join(repository.directory(id), 'data/snapshots', file!);
  expect(readFileSync(stored, 'utf8')).not.toContain('<');
});

test('refuses a source that is no sound dashboard, and publishes nothing of it', async () => {
  const { root, workspace, guard, repository, writeSource } = setUp();
  const elsewhere = temporaryDirectory();
  const cases: [string, (dir: string) => void][] = [
    ['manifest.json: manifest could not be read', (dir) => rmSync(path.join(dir, 'manifest.json'))],
    ['manifest.json: invalid JSON', (dir) => writeFileSync(path.join(dir, 'manifest.json'), '{')],
    [
      'manifest.json: manifest must be a regular file of at most 1 MB',
      (dir) => writeFileSync(path.join(dir, 'manifest.json'), ' '.repeat(1024 ** 2 + 1)),
    ],
    [
      'data/index.js: snapshot index invalid',
      (dir) => writeFileSync(path.join(dir, 'data/index.js'), 'alert(1);'),
    ],
    ['软链接', (dir) => symlinkSync(elsewhere, path.join(dir, 'assets'))],
  ];
  for (const [message, damage] of cases) {
    const dir = await writeSource('new');
    damage(dir);
    const result = await executeDashboardStorage({ operation: 'create', dir }, guard);
    expect(result).toMatchObject({
      ok: false,
      error: { code: 'invalid_artifact', message: expect.stringContaining(message) },
    });
  }
  symlinkSync(elsewhere, path.join(workspace, 'link'));
  for (const dir of [elsewhere, 'relative', path.join(workspace, 'link')]) {
    const result = await executeDashboardStorage({ operation: 'create', dir }, guard);
    expect(result).toMatchObject({ ok: false, error: { code: 'invalid_artifact' } });
  }
  expect(await repository.list()).toEqual([]);
  expect(readdirSync(root)).toEqual([]);
});
