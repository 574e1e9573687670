import { randomBytes } from 'node:crypto';
import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openTestSpaces } from '../test/open-spaces.ts';
import { SpaceAttachmentService } from './attachments.ts';
import { DriveUploads } from './drive-uploads.ts';
import { SpaceDrive } from './space-drive.ts';

const mebibyte = 1024 * 1024;

async function openDrive() {
  const spaces = await openTestSpaces();
  const { spaceApi: api, backend, context } = spaces;
  /** Tests replace it to disturb the transfer of bytes. */
  const network = { send: (url: string, init: RequestInit) => backend.fetch(url, init) };
  /** A request whose path ends with this is carried out once, but its answer is lost. */
  const lost = { path: ' ' };
  const requestSpaceApi: typeof api.requestSpaceApi = async (scope, request) => {
    const answer = await api.requestSpaceApi(scope, request);
    if (!request.path.endsWith(lost.path)) return answer;
    lost.path = ' ';
    throw new CodedError('API_UNREACHABLE');
  };
  const drive = new SpaceDrive({ api: { requestSpaceApi }, log: silentLogger });
  const deps = {
    drive,
    assertDriveContext: () => api.assertSpaceScope(context.scope),
    fetch: ((url: string, init: RequestInit) => network.send(url, init)) as typeof fetch,
    log: silentLogger,
    retryBackoff: { firstMs: 1, maxMs: 1 },
  };
  const uploads = new DriveUploads(deps);
  const folder = temporaryDirectory();
  const begin = (name: string, content: string | Buffer) => {
    writeFileSync(path.join(folder, name), content);
    return uploads.start(context, '/', path.join(folder, name));
  };
  const upload = async (name: string, content: string | Buffer) =>
    uploads.wait(context, (await begin(name, content)).id);
  const read = async (entryId: string) => {
    const { url } = await drive.download(context, entryId);
    return Buffer.from(await (await backend.fetch(url)).arrayBuffer());
  };
  const attachments = new SpaceAttachmentService(deps);
  return { ...spaces, network, lost, drive, uploads, folder, begin, upload, read, attachments };
}

it('sends a large file in parts, repeats what was lost, and keeps names apart', async () => {
  const { network, upload, uploads, read, begin, context, backend } = await openDrive();
  let sent = 0;
  network.send = (url, init) => {
    sent += 1;
    if (sent === 2) throw new TypeError('fetch failed');
    return backend.fetch(url, init);
  };
  const content = randomBytes(17 * mebibyte);
  const job = await upload('Käse.bin'.normalize('NFD'), content);
  expect(job).toMatchObject({ status: 'completed', path: '/Käse.bin', loaded: content.length });
  expect((await read(job.entryId!)).equals(content)).toBe(true);
  expect(sent).toBe(4);

  const { id } = await begin('Käse.bin', 'other');
  expect(uploads.countRunning()).toBe(1);
  const states = [];
  for await (const { status } of uploads.watch(context, id)) states.push(status);
  expect([states[0], states.at(-1)]).toEqual(['uploading', 'completed']);
  const renamed = await uploads.wait(context, id);
  expect(uploads.countRunning()).toBe(0);
  expect(renamed.path).toMatch(/^\/Käse-[0-9a-z]{4}\.bin$/);
  expect((await read(renamed.entryId!)).toString()).toBe('other');
});

it.each(['/uploads', '/complete'])(
  'adds a file once, even if the answer of %s is lost',
  async (call) => {
    const { upload, lost, drive, context } = await openDrive();
    lost.path = call;
    expect(await upload('a.txt', '')).toMatchObject({ status: 'completed', path: '/a.txt' });
    expect(lost.path).toBe(' ');
    const list = `${spaceDrivePath(context.spaceId)}/materials/directories/children`;
    const { data } = await drive.requestSpaceDrive(context, { method: 'GET', path: list });
    expect(data).toMatchObject({ items: [{ path: '/a.txt', size_bytes: 0 }] });
  },
);

it('leaves nothing of a file that changes while it is sent', async () => {
  const { network, backend, folder, upload, drive, context } = await openDrive();
  network.send = async (url, init) => {
    appendFileSync(path.join(folder, 'a.txt'), '!');
    return backend.fetch(url, init);
  };
  const job = await upload('a.txt', 'text');
  expect(job).toMatchObject({ status: 'failed', errorCode: 'upload_source_changed' });
  const list = `${spaceDrivePath(context.spaceId)}/materials/directories/children`;
  const { data } = await drive.requestSpaceDrive(context, { method: 'GET', path: list });
  expect(data).toMatchObject({ items: [] });
});

it('says why the service does not take a file', async () => {
  const { network, upload } = await openDrive();
  network.send = async () => Response.json({ error: 'storage_full' }, { status: 507 });
  expect(await upload('a.txt', 'text')).toMatchObject({ errorCode: 'storage_full' });
  network.send = () => Promise.reject(new TypeError('fetch failed'));
  expect(await upload('b.txt', 'text')).toMatchObject({ errorCode: 'API_UNREACHABLE' });
});

it.each([
  ['the user cancels', 'cancelled'],
  ['the account changes', 'failed'],
])('stops when %s', async (_, status) => {
  const { network, backend, begin, uploads, context, signInAs } = await openDrive();
  let isSending = false;
  let goOn = (): void => {};
  const held = new Promise<void>((resolve) => (goOn = resolve));
  network.send = async (url, init) => {
    isSending = true;
    await held;
    init.signal?.throwIfAborted();
    return backend.fetch(url, init);
  };
  const { id } = await begin('a.bin', Buffer.alloc(9 * mebibyte));
  await expect.poll(() => isSending).toBe(true);
  const ended = status === 'cancelled' ? uploads.cancel(context, id) : uploads.wait(context, id);
  if (status === 'failed') await signInAs('robin-harbour');
  goOn();
  expect((await ended).status).toBe(status);
  const sent = backend.faultInjector.received.filter(({ method }) => method === 'PUT');
  expect(sent.length).toBeLessThan(2);
});

it.each(['http://127.0.0.1/part', 'https://user:password@store.test/part'])(
  'sends nothing to %s',
  async (url) => {
    const { network, backend, upload, context } = await openDrive();
    const target = { method: 'PUT', url, headers: {} };
    const size = { size_bytes: 4, upload_mode: 'single', path: '/a.txt' };
    const body = { upload_id: '1', state: 'pending', ...size, upload: target };
    const created = `${spaceDrivePath(context.spaceId)}/materials/uploads`;
    backend.faultInjector.arrange([{ path: created, status: 200, body }]);
    network.send = () => expect.fail('It was sent');
    const job = await upload('a.txt', 'text');
    expect(job).toMatchObject({ status: 'failed', errorCode: 'invalid_service_url' });
  },
);

it('takes the parts of a page one at a time, and only those that the upload has', async () => {
  const { attachments, context, read } = await openDrive();
  const created = await attachments.create(context, { path: '/a.png', sizeBytes: 4 });
  const { uploadId } = created;
  const send = (offset: number, text: string) =>
    attachments.part(context, uploadId, offset, Buffer.from(text).toString('base64'));
  const invalid = { trpcDetails: { driveCode: 'invalid_upload_part' } };
  await expect(send(1, 'text')).rejects.toMatchObject(invalid);
  await expect(send(0, 'longer')).rejects.toMatchObject(invalid);
  const first = send(0, 'text');
  await expect(send(0, 'text')).rejects.toMatchObject({ code: 'upload_part_in_progress' });
  await first;
  const { entry } = await attachments.complete(context, uploadId);
  expect((await read(entry!.id)).toString()).toBe('text');
  await expect(send(0, 'text')).rejects.toMatchObject({ code: 'upload_not_pending' });
  const second = await attachments.create(context, { path: '/a.png', sizeBytes: 4 });
  expect(second.path).toMatch(/^\/a-[0-9a-z]{4}\.png$/);
});
