import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readDashboardSnapshotIndex } from './artifact.ts';
import { ensurePolicyFile } from './policy.ts';
import { LocalDashboardRepository } from './repository.ts';
import { writeDashboardSource } from './snapshots.ts';
import { MAX_PNG_BYTES, readBoundedPng, writeDashboardThumbnail } from './thumbnails.ts';

const id = '0195c0de-0000-4000-8000-00000000000a';
const png = Buffer.from('89504e470d0a1a0a00', 'hex');

function setUp(log: CategoryLogger = silentLogger) {
  const root = path.join(temporaryDirectory(), 'dashboards');
  const repository = new LocalDashboardRepository({ root, assertActive: () => {}, log });
  const addDashboard = (name: string): Promise<void> =>
    writeDashboardSource(path.join(root, name), {
      name: 'Sales',
      content: { blocks: [{ type: 'text', text: 'All is well' }] },
    });
  return { root, repository, addDashboard };
}

test('lists the sound dashboards, and logs the damaged ones', async () => {
  const warnings: unknown[] = [];
  const { root, repository, addDashboard } = setUp({
    ...silentLogger,
    warn: (_message, data) => warnings.push(data),
  });
  expect(await repository.list()).toEqual([]);
  const damaged = id.replace('a', 'b');
  await addDashboard(id);
  await addDashboard(damaged);
  writeFileSync(path.join(root, damaged, 'manifest.json'), '{');
  mkdirSync(path.join(root, id.replace('a', 'c')));
  mkdirSync(path.join(root, 'notes'));
  symlinkSync(path.join(root, id), path.join(root, id.replace('a', 'd')));
  expect(await repository.list()).toEqual([expect.objectContaining({ id, name: 'Sales' })]);
  expect(warnings).toEqual([{ id: damaged, code: 'invalidArtifact' }]);

  const link = path.join(path.dirname(root), 'link');
  symlinkSync(root, link);
  const linked = new LocalDashboardRepository({
    root: link,
    assertActive: () => {},
    log: silentLogger,
  });
  await expect(linked.list()).rejects.toMatchObject({ code: 'invalidArtifact' });
});

test('takes only an index whose snapshots follow each other', () => {
  const first = { id: 'a', ts: 1_700_000_000_000, file: 'data/snapshots/a.js' };
  const last = { id: 'b', ts: '2026-07-06T09:00:00Z', file: 'snapshots/b.js' };
  const index = { name: 'Sales', latest: 'b', snapshots: [first, last] };
  const read = (value: object, script = `window.__DASH_MANIFEST__=${JSON.stringify(value)} ; \n`) =>
    readDashboardSnapshotIndex(Buffer.from(script), 'Sales');
  expect(read(index)).toMatchObject({
    updatedAt: '2026-07-06T09:00:00.000Z',
    latestFile: 'data/snapshots/b.js',
  });
  for (const wrong of [
    { ...index, name: 'Costs' },
    { ...index, latest: 'a' },
    { ...index, snapshots: [] },
    { ...index, snapshots: [last, last] },
    { ...index, snapshots: [first, { ...last, file: 'data/snapshots/a.js' }] },
    { ...index, snapshots: [first, { ...last, ts: 'soon' }] },
    { ...index, snapshots: [first, { ...last, name: 'Costs' }] },
  ]) {
    expect(() => read(wrong)).toThrow(expect.objectContaining({ code: 'invalidArtifact' }));
  }
  const script = `window.__DASH_MANIFEST__ = ${JSON.stringify(index)}; alert(1);`;
  expect(() => read(index, script)).toThrow(expect.objectContaining({ code: 'invalidArtifact' }));
});

test('keeps what the application records about a dashboard, and notices changes by others', async () => {
  const { root, repository, addDashboard } = setUp();
  await addDashboard(id);
  const found = await repository.get(id);
  const { fingerprint } = await repository.artifact(id);
  const conversation = { chatId: 'chat', subChatId: 'first' };
  const remember = (item = found) =>
    repository.rememberContext(item, conversation, () => {}, fingerprint);
  const delivered = await remember();
  expect(delivered).toMatchObject({ ...conversation, revision: 1 });
  expect(await remember(delivered)).toBe(delivered);
  await expect(repository.attachTask(found, id, () => {})).rejects.toMatchObject({
    code: 'conflict',
  });
  const attached = await repository.attachTask(delivered, id, () => {});
  expect(attached).toMatchObject({ ...conversation, scheduledTaskId: id, revision: 2 });

  // A migration waits for those who use the dashboards.
  await repository.transaction(async () => {
    expect(businessAdmission.listRunning()).toEqual(['profile.dashboards']);
  });

  const saved = await repository.saveMetadata({
    id,
    revision: 0,
    scheduledTaskId: id,
    scheduledTaskSource: 'manifest',
  });
  expect(saved).toMatchObject({ revision: 2, scheduledTaskId: null });
  expect(statSync(path.join(root, id, '.client.json')).mode & 0o777).toBe(0o600);

  const set = (key: string, value: string) =>
    repository.updateSetting(id, { operation: 'set', key, value });
  await set('name', 'Mine');
  expect(await repository.updateSetting(id, { operation: 'remove', key: 'absent' })).toEqual(
    await repository.settings(id),
  );
  expect(await repository.settings(id)).toHaveProperty('name', 'Mine');
  expect(await repository.updateSetting(id, { operation: 'clear' })).toEqual({});

  const full = Object.assign(new Error('The disk is full'), { code: 'ENOSPC' });
  vi.spyOn(repository, 'saveMetadata').mockRejectedValueOnce(full);
  await repository.remove(id, () => {});
  expect(await repository.list()).toEqual([]);
  await expect(set('name', 'Mine')).rejects.toMatchObject({ code: 'notFound' });
});

test('keeps one picture of a dashboard', async () => {
  const { root, repository, addDashboard } = setUp();
  await addDashboard(id);
  const cache = path.join(root, '.thumbnail-cache');
  const write = (dashboard: string, key: string, data = png) =>
    writeDashboardThumbnail(repository, dashboard, key, data, () => {});
  await write(id.replace('a', 'b'), 'first');
  await write(id, 'first', Buffer.from('GIF89a'));
  expect(readdirSync(root)).toEqual([id]);
  await write(id, 'first');
  await write(id, 'second');
  const [name, ...others] = readdirSync(cache);
  expect(others).toEqual([]);
  const file = path.join(cache, name!);
  expect(await readBoundedPng(file)).toEqual(png);
  appendFileSync(file, Buffer.alloc(MAX_PNG_BYTES));
  expect(await readBoundedPng(file)).toBeNull();
});

test('writes the storage policy unless it is there, and never through a link', async () => {
  const root = path.join(temporaryDirectory(), 'dashboards');
  const file = path.join(root, '.storage-policy.json');
  const ensure = () => ensurePolicyFile(root, () => {});
  await ensure();
  const written = statSync(file);
  await ensure();
  expect(statSync(file).ino).toBe(written.ino);
  const policy = { version: 1, directWrite: false, tool: 'profile_business_dashboard' };
  for (const other of [
    { ...policy, directWrite: true },
    { ...policy, extra: 1 },
  ]) {
    writeFileSync(file, JSON.stringify(other));
    await ensure();
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(policy);
  }
  const stale = ensurePolicyFile(path.join(root, 'other'), () => {
    throw new Error('stale');
  });
  await expect(stale).rejects.toThrow('stale');
  rmSync(file);
  symlinkSync(path.join(root, 'elsewhere'), file);
  await expect(ensure()).rejects.toThrow('link');
  expect(readdirSync(root)).toEqual(['.storage-policy.json']);
});
