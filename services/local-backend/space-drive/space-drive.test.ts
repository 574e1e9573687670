import { readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { type JudgedPath, resolveJudgedPath } from '#platform/system/judged-path.ts';
import type {
  DriveDownload,
  DriveEntry,
  DrivePage,
  DriveUpload,
  DriveUploadTarget,
} from '#shared/spaces/drive.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { callerOf, openTeamSpace, type SpaceCaller } from '../spaces/test-spaces.ts';
import type { TestBackend } from '../test-backend.ts';

/** Returns what a member does with the drive of a space. */
function driveOf(backend: TestBackend, call: SpaceCaller, spaceId: string) {
  const request: SpaceCaller = (method, target, body) =>
    call(method, `${spaceDrivePath(spaceId)}/${target}`, body);
  const send = ({ method, url, headers }: DriveUploadTarget, body: string | Uint8Array) =>
    backend.fetch(url, { method, headers, body: body as BodyInit });
  const begin = async (name: string, size: number, expected?: string) => {
    const body = { path: name, size_bytes: size, expected_version: expected };
    return request<DriveUpload & { error?: string }>('POST', 'materials/uploads', body);
  };
  const complete = async (id: string) =>
    (await request<DriveUpload & { error?: string }>('POST', `uploads/${id}/complete`)).data;
  const upload = async (name: string, text: string, expected?: string) => {
    const { data } = await begin(name, Buffer.byteLength(text), expected);
    await send(data.upload!, text);
    return (await complete(data.upload_id)).entry!;
  };
  const read = async (id: string) => {
    const { data } = await request<DriveDownload>('GET', `entries/${id}/download`);
    return (await backend.fetch(data.url)).text();
  };
  const list = async (query = '') =>
    (await request<DrivePage>('GET', `materials/directories/children${query}`)).data;
  const paths = async (query = '') => (await list(query)).items.map((entry) => entry.path);
  return { request, send, begin, complete, upload, read, list, paths };
}

async function openDrive(options: { folder?: string } = {}) {
  const team = await openTeamSpace(options);
  const { backend, alex, robin, space } = team;
  return {
    ...team,
    drive: driveOf(backend, alex, space.id),
    robins: driveOf(backend, robin, space.id),
  };
}

test('two uploads of one name at once both arrive, and a known name is refused', async () => {
  const { drive, robins } = await openDrive();
  const [mine, theirs] = [await drive.begin('/q3.pdf', 4), await robins.begin('/q3.pdf', 6)];
  await Promise.all([
    drive.send(mine.data.upload!, 'mine'),
    robins.send(theirs.data.upload!, 'theirs'),
  ]);
  const [first, second] = await Promise.all([
    drive.complete(mine.data.upload_id),
    robins.complete(theirs.data.upload_id),
  ]);
  const names = [first, second].map(({ entry }) => entry!.path).sort();
  expect(names).toEqual([expect.stringMatching(/^\/q3-[0-9a-z]{4}\.pdf$/), '/q3.pdf']);
  expect(await drive.read(first.entry!.id)).toBe('mine');
  expect(await drive.read(second.entry!.id)).toBe('theirs');
  expect(second.entry!.created_by).toEqual({ id: 'user-robin', name: 'Robin' });

  const refused = await drive.begin('/q3.pdf', 1);
  expect(refused).toMatchObject({ status: 409, data: { error: 'path_exists' } });
  expect(refused.requestId).toBe(refused.data.request_id);
  // The answer was lost, so the client asks again.
  expect((await drive.complete(mine.data.upload_id)).entry).toEqual(first.entry);
  expect((await drive.request('DELETE', `uploads/${mine.data.upload_id}`)).status).toBe(409);
  expect((await robins.request('GET', `uploads/${mine.data.upload_id}`)).status).toBe(404);
});

test('a replacement needs the current version, and ends the addresses of the former one', async () => {
  const { backend, drive, robins } = await openDrive();
  const old = await drive.upload('/plan.md', 'old');
  const { data: link } = await drive.request<DriveDownload>('GET', `entries/${old.id}/download`);
  const late = await robins.begin('/plan.md', 4, old.version);
  const current = await drive.upload('/plan.md', 'new', old.version);
  expect(current).toMatchObject({ id: old.id, path: '/plan.md' });
  expect((await backend.fetch(link.url)).status).toBe(404);
  await robins.send(late.data.upload!, 'late');
  expect((await robins.complete(late.data.upload_id)).error).toBe('version_conflict');
  const body = { entries: [{ id: old.id, expected_version: old.version }] };
  const deletion = await robins.request('POST', 'materials/entries/delete', body);
  expect(deletion.data.error).toBe('version_conflict');
  expect(await robins.read(old.id)).toBe('new');
});

test('a removed member loses the drive and every address to its files', async () => {
  const { backend, alex, path: spacePath, drive, robins } = await openDrive();
  const { id } = await drive.upload('/secret.txt', 'secret');
  const { data: link } = await robins.request<DriveDownload>('GET', `entries/${id}/download`);
  const { data: begun } = await robins.begin('/note.txt', 4);
  const part = await backend.fetch(link.url, { headers: { range: 'bytes=3-' } });
  expect([part.status, await part.text()]).toEqual([206, 'ret']);
  await alex('POST', `${spacePath}/members/batch-remove`, { member_ids: ['user-robin'] });
  const answers = await Promise.all([
    backend.fetch(link.url),
    robins.send(begun.upload!, 'note'),
    robins.request('GET', 'materials/directories/children'),
    robins.request('GET', `entries/${id}`),
    robins.request('GET', `entries/${id}/preview`),
    robins.request('POST', 'materials/entries/delete', { entries: [{ id }] }),
    robins.begin('/other.txt', 1),
    robins.request('POST', `uploads/${begun.upload_id}/complete`),
  ]);
  expect(answers.map(({ status }) => status)).toEqual(answers.map(() => 404));
  const forged = link.url.replace(/.{4}$/, 'AAAA');
  expect((await backend.fetch(forged)).status).toBe(404);
  expect(await drive.paths()).toEqual(['/secret.txt']);
});

test('an upload in parts continues after a restart', async () => {
  const folder = temporaryDirectory();
  const partBytes = 8 * 1024 * 1024;
  const content = Buffer.alloc(partBytes + 3, 'a').fill('b', partBytes);
  const { backend, space, drive } = await openDrive({ folder });
  const { data: begun } = await drive.begin('/film.mp4', content.length);
  const [head, tail] = begun.multipart!.parts;
  await drive.send(tail!.upload, content.subarray(partBytes));
  expect((await drive.send(head!.upload, 'too short')).status).toBe(400);
  const { error } = await drive.complete(begun.upload_id);
  expect(error).toBe('upload_incomplete');
  await backend.close();
  // A process was killed before it had noted this file.
  const files = path.join(folder, 'spaces', 'files');
  writeFileSync(path.join(files, 'left'), 'left');

  const second = await openTeamSpace({ folder });
  const again = driveOf(second.backend, callerOf(second.backend, 'local-harbour'), space.id);
  const { data } = await again.request<DriveUpload>('GET', `uploads/${begun.upload_id}`);
  const missing = data.multipart!.parts.filter((part) => !part.is_received);
  expect(missing.map((part) => part.part_number)).toEqual([1]);
  await again.send(missing[0]!.upload, content.subarray(0, partBytes));
  const { entry } = await again.complete(begun.upload_id);
  expect(await again.read(entry!.id)).toBe(content.toString());
  expect(readdirSync(files)).toHaveLength(1);
  await again.request('POST', 'materials/entries/delete', { entries: [{ id: entry!.id }] });
  expect(readdirSync(files)).toEqual([]);
});

test('an upload that nobody has finished leaves the disk after a day', async () => {
  const folder = temporaryDirectory();
  const { backend, drive } = await openDrive({ folder });
  await drive.begin('/film.mp4', 4);
  const files = path.join(folder, 'spaces', 'files');
  expect(readdirSync(files)).toHaveLength(1);
  backend.spaces.database.run("UPDATE drive_uploads SET createdAt = '2020'");
  await backend.close();
  const next = await openDrive({ folder });
  await next.drive.list();
  expect(readdirSync(files)).toEqual([]);
});

test.runIf(process.platform === 'linux')(
  'an upload continues once the disk has space again',
  async () => {
    const folder = temporaryDirectory();
    const { drive } = await openDrive({ folder });
    const { data } = await drive.begin('/a.txt', 4);
    const file = path.join(folder, 'spaces', 'files', data.upload_id);
    renameSync(file, `${file}.aside`);
    symlinkSync('/dev/full', file);
    const answer = await drive.send(data.upload!, 'text');
    expect([answer.status, await answer.json()]).toMatchObject([507, { error: 'storage_full' }]);
    rmSync(file);
    renameSync(`${file}.aside`, file);
    await drive.send(data.upload!, 'text');
    expect(await drive.read((await drive.complete(data.upload_id)).entry!.id)).toBe('text');
  },
);

test('directories keep their content when they move, and take it along when they are deleted', async () => {
  const { drive } = await openDrive();
  const { id } = await drive.upload('/reports/2026/q1.txt', 'one');
  await drive.upload('/reports2.txt', 'other');
  await drive.request('POST', 'materials/links', { path: '/site', url: 'https://fair.example/' });
  const { data: directory } = await drive.request<DriveEntry>(
    'GET',
    'materials/entries?path=/reports',
  );
  const move = async (target: string) =>
    (
      await drive.request('POST', 'materials/entries/move', {
        id: directory.id,
        path: target,
        expected_version: directory.version,
      })
    ).data.error;
  expect(await move('/reports/2026/inside')).toBe('invalid_request');
  expect(await move('/reports2.txt')).toBe('path_exists');
  expect(await move('/site/reports')).toBe('not_a_directory');
  expect(await move('/old/Reports')).toBeUndefined();
  expect(await move('/again')).toBe('version_conflict');
  expect(await drive.paths()).toEqual(['/old', '/reports2.txt', '/site']);
  expect(await drive.paths('?path=/old/Reports/2026')).toEqual(['/old/Reports/2026/q1.txt']);

  const body = { id, path: '/q1.txt' };
  const { data: copy } = await drive.request<DriveEntry>('POST', 'attachments/imports', body);
  await drive.request('POST', 'materials/entries/delete', { entries: [{ id: directory.id }] });
  expect((await drive.request('GET', `entries/${id}`)).status).toBe(404);
  expect(await drive.read(copy.id)).toBe('one');
});

test('what others add to a directory is neither deleted unseen nor left behind by a move', async () => {
  const { drive, robins } = await openDrive();
  await drive.upload('/plans/2026/pier.txt', 'pier');
  const [seen] = (await drive.list()).items;
  const { data: late } = await robins.begin('/plans/2026/boats.txt', 5);
  await robins.upload('/plans/2026/tides.txt', 'tides');
  const remove = async ({ id, version }: DriveEntry) => {
    const body = { entries: [{ id, expected_version: version }] };
    return (await drive.request('POST', 'materials/entries/delete', body)).data.error;
  };
  expect(await remove(seen!)).toBe('version_conflict');

  // A new name harms nobody's files.
  const move = { id: seen!.id, path: '/plans 2026', expected_version: seen!.version };
  expect((await drive.request('POST', 'materials/entries/move', move)).status).toBe(200);
  await robins.send(late.upload!, 'boats');
  const { entry } = await robins.complete(late.upload_id);
  expect(entry!.path).toBe('/plans 2026/2026/boats.txt');
  const [current] = (await drive.list()).items;
  const { data: later } = await robins.begin('/plans 2026/2026/ferries.txt', 7);
  expect(await remove(current!)).toBeUndefined();
  // What still arrives does not bring the directory back.
  await robins.send(later.upload!, 'ferries');
  expect(await robins.complete(later.upload_id)).toMatchObject({ error: 'not_found' });
  expect(await drive.paths()).toEqual([]);
});

test.each([
  ['a path that climbs out', '/../../accounts.json'],
  ['a backslash', '/..\\..\\accounts.json'],
  ['a relative path', 'accounts.json'],
  ['an empty name', '/a//b'],
  ['a line feed', '/a\nb'],
])('the drive refuses %s', async (_, target) => {
  const { drive } = await openDrive();
  const answers = [
    await drive.begin(target, 1),
    await drive.request('POST', 'materials/directories', { path: target }),
    await drive.request('GET', `materials/entries?path=${encodeURIComponent(target)}`),
  ];
  for (const answer of answers)
    expect(answer).toMatchObject({ status: 400, data: { error: 'invalid_request' } });
});

test('a long list comes in pages that stay whole while files come and go', async () => {
  const { backend, space, drive } = await openDrive();
  const { entries } = backend.spaceDrive.state;
  const place = { spaceId: space.id, collection: 'materials', authorId: null } as const;
  const names = Array.from({ length: 1000 }, (_, index) => `/File ${index + 1}.txt`);
  backend.spaces.database.write(() => {
    for (const name of names) entries.add({ ...place, type: 'file', path: name });
  });
  entries.add({ ...place, type: 'directory', path: '/zoo' });
  const first = await drive.list('?limit=400');
  const [, second] = first.items;
  await drive.request('POST', 'materials/entries/delete', { entries: [{ id: second!.id }] });
  const rest = await drive.list(`?cursor=${first.next_cursor}`);
  expect([...first.items, ...rest.items].map((entry) => entry.path)).toEqual(['/zoo', ...names]);
  expect(rest.next_cursor).toBeNull();
  const found = await drive.request<DrivePage>('GET', 'materials/entries?query=LE%2099');
  expect(found.data.items).toHaveLength(11);
  expect((await drive.request<DrivePage>('GET', 'materials/entries?query=%25')).data.items).toEqual(
    [],
  );
});

test('the assistant adds each of its files once, and none that lies elsewhere', async () => {
  const { backend, space, drive } = await openDrive();
  const root = await resolveJudgedPath(temporaryDirectory());
  const inRoot = (name: string) => path.join(root, name) as JudgedPath;
  writeFileSync(inRoot('chart.svg'), 'chart', { mode: 0o400 });
  symlinkSync(backend.addressMapFile, inRoot('leak.json'));
  await drive.upload('/chart.svg', 'own');
  const add = (id: string, name: string) =>
    backend.spaceDrive.addFile(space.id, { id, name, source: inRoot(name) });
  const [added, repeated] = await Promise.all([add('1', 'chart.svg'), add('1', 'chart.svg')]);
  expect(repeated).toEqual(added);
  expect(added.name).toMatch(/^chart-\w{4}\.svg$/);
  expect(await drive.read(added.id)).toBe('chart');
  await expect(add('2', 'leak.json')).rejects.toThrow('The path leads somewhere else');
  expect(backend.spaceDrive.listFiles(space.id)).toMatchObject([
    { path: added.name, sizeBytes: 5 },
    { path: 'chart.svg', sizeBytes: 3 },
  ]);
});
