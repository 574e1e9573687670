import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { drive_v3 as Drive } from '@googleapis/drive';
import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';
import { parseDriveFileId } from './drive-id.ts';

const id = 'drive-file-0123456789';
const files = '/drive/v3/files';

test.each([
  [` ${id} `, id],
  [`https://docs.google.com/document/d/${id}/edit#gid=0`, id],
  ['https://drive.google.com/drive/folders/short_id?usp=sharing', 'short_id'],
  ['https://drive.google.com/open?usp=x&id=short-id', 'short-id'],
])('finds the id in %s', (value, expected) => {
  expect(parseDriveFileId(value)).toBe(expected);
});

test.each([
  [undefined, 'must be a non-empty string; got: undefined'],
  ['', 'must be a non-empty string; got: ""'],
  ['a'.repeat(19), 'Cannot parse Drive file id from: aaa'],
])('refuses the id %j', (value, message) => {
  expect(() => parseDriveFileId(value)).toThrow(message);
});

test('uploads a file, finds it, reads it and saves it', async () => {
  const { call, downloadsDir } = await startTestWorker();
  const file_path = path.join(downloadsDir, '会议记录.txt');
  writeFileSync(file_path, '第一项');
  const { fileId } = await call('drive_upload_file', { file_path, title: "Ann's 会议.txt" });
  const found = await call('drive_list_folder', { url: 'root' });
  expect(found.files).toMatchObject([{ id: fileId, title: "Ann's 会议.txt" }]);
  expect(await call('drive_read_file', { file: fileId })).toEqual({
    title: "Ann's 会议.txt",
    text: '第一项',
  });
  const saved = await call('drive_download_file', { file: fileId });
  expect(await readFile(saved.file_path, 'utf8')).toBe('第一项');
  await call('drive_rename_file', { file: fileId, name: '新' });
  expect(await call('drive_get_file', { file: fileId })).toMatchObject({ title: '新' });
});

test('checks an upload before it reads the file, and the sign-in before everything', async () => {
  const { call, client, control } = await startTestWorker();
  const upload = { file_path: '/nowhere', convert_to_native: 'picture' };
  // The schema refuses it already.
  const refused = await client.callTool({ name: 'drive_upload_file', arguments: upload });
  expect(refused.isError).toBe(true);
  await expect(call('drive_upload_file', { file_path: '/nowhere' })).rejects.toThrow(
    'is not a file',
  );
  await control('LOGOUT');
  await expect(call('drive_upload_file', { file_path: '/nowhere' })).rejects.toThrow(
    'Not authenticated with Google',
  );
});

test('uploads a large file in pieces, from where Google has it', async () => {
  const { google, call, downloadsDir } = await startTestWorker();
  const source_file = path.join(downloadsDir, 'slides.pptx');
  const content = Buffer.alloc(20_000_000, 'abc');
  writeFileSync(source_file, content);
  const received: Buffer[] = [];
  google.answer(`POST /upload${files}`, ({ query }) => {
    expect(query.get('uploadType')).toBe('resumable');
    return { headers: { location: `${google.origin}/session` } };
  });
  google.answer('PUT /session', ({ headers, content: piece }) => {
    const [, start, end, size] = /bytes (\d+)-(\d+)\/(\d+)/.exec(headers['content-range'] ?? '')!;
    expect(Number(end) - Number(start) + 1).toBe(piece.length);
    // The first piece arrives only in part.
    const kept = start === '0' ? piece.subarray(0, 1_000_000) : piece;
    received.push(kept);
    const stored = Number(start) + kept.length;
    if (stored === Number(size)) return { body: { id: 'p1', name: 'slides' } };
    return { status: 308, headers: { range: `bytes=0-${stored - 1}` } };
  });
  expect(await call('slides_import', { source_file })).toMatchObject({
    fileId: 'p1',
    presentationId: 'p1',
    title: 'slides',
  });
  expect(Buffer.concat(received).equals(content)).toBe(true);
  expect(google.received(`POST /upload${files}`)[0]?.body).toEqual({
    name: 'slides',
    mimeType: 'application/vnd.google-apps.presentation',
  });
});

test('asks for files as the user means it', async () => {
  const { google, call } = await startTestWorker();
  const listed: Drive.Schema$File = {
    id,
    name: 'Plan',
    mimeType: 'application/vnd.google-apps.spreadsheet',
  };
  google.answer(`GET ${files}`, () => ({ body: { files: [listed], nextPageToken: 'next' } }));
  const recent = await call('drive_list_recent', { top_k: 500, require_viewed_by_user: true });
  expect(recent.results[0].url).toBe(`https://docs.google.com/spreadsheets/d/${id}`);
  await call('drive_list_recent', { top_k: 0 });
  await call('drive_list_folder', { url: id });
  const search = { text: String.raw`it's \ new`, type: 'folder', page_token: 'first' };
  expect((await call('drive_search', search)).nextPageToken).toBe('next');
  const queries = google.received(`GET ${files}`).map(({ query }) => Object.fromEntries(query));
  expect(queries).toMatchObject([
    {
      pageSize: '50',
      q: expect.stringMatching(/^\(mimeType=.* or .*\) and trashed=false and viewedByMe=true$/),
    },
    { pageSize: '1' },
    { pageSize: '100', q: `'${id}' in parents and trashed=false` },
    { pageToken: 'first', q: expect.stringContaining(String.raw`name contains 'it\'s \\ new'`) },
  ]);
});

test('shares a file, names who has access and takes it away', async () => {
  const { google, call, control } = await startTestWorker();
  const permissions = `${files}/${id}/permissions`;
  google.answer(`GET ${files}/${id}`, () => ({ body: { id, name: '合同', webViewLink: 'link' } }));
  google.answer(`POST ${permissions}`, () => ({}));
  google.answer(`DELETE ${permissions}/p2`, () => ({ status: 204 }));
  google.answer(`GET ${permissions}`, () => ({
    body: {
      permissions: [
        { id: 'p1', type: 'anyone', role: 'reader' },
        { id: 'p2', type: 'user', role: 'writer', emailAddress: 'Bob@example.com' },
      ],
    },
  }));
  const share = { file: id, share_with: 'bob@example.com', role: 'writer' };
  expect(await control('DESCRIBE_CALL', { tool: 'drive_share_file', arguments: share })).toEqual({
    titles: ['合同'],
    recipients: ['bob@example.com'],
    content: 'writer',
  });
  await call('drive_share_file', share);
  await call('drive_share_file', { ...share, share_with: 'anyone_with_link', role: 'reader' });
  expect(google.received(`POST ${permissions}`).map(({ body }) => body)).toEqual([
    { type: 'user', role: 'writer', emailAddress: 'bob@example.com' },
    { type: 'anyone', role: 'reader' },
  ]);
  const { access } = await call('drive_list_access', { file: id });
  expect(access.map(({ who }: { who: string }) => who)).toEqual([
    'anyone_with_link',
    'Bob@example.com',
  ]);
  await call('drive_remove_access', { file: id, remove_from: 'bob@example.com' });
  expect(google.received(`DELETE ${permissions}/p2`)).toHaveLength(1);
});

test('asks the user directory if the token may not read Drive', async () => {
  const { google, call } = await startTestWorker();
  google.answer('GET /drive/v3/about', () => ({ status: 403 }));
  expect(await call('drive_get_profile')).toEqual({ id: '1', email: 'ann@example.com' });
  const user = { permissionId: '2', displayName: 'Ann' };
  google.answer('GET /drive/v3/about', () => ({ body: { user } }));
  expect(await call('drive_get_profile')).toEqual({ id: '2', name: 'Ann' });
});
