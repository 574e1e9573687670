import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { UploadConfig } from '#shared/knowledge-bases/records.ts';
import { extractZipArchive } from './extract-zip-archive.ts';
import { buildFolderEntries } from './folder-entries.ts';
import {
  buildSourceRegistration,
  readPresignResponse,
  uploadToPresignedUrl,
} from './presigned-upload.ts';
import { buildUploadAccept, validateKnowledgeBaseUpload } from './upload-method.ts';
import { uploadSelection } from './upload-selection.ts';

const megabyte = 1024 * 1024;
const config: UploadConfig = {
  uploadMethods: [
    { method: 'multipart', available: true, maxSizeBytes: 10 * megabyte },
    { method: 'presign', available: true, maxSizeBytes: 100 * megabyte },
  ],
  fileTypes: [
    {
      extensions: ['.PDF'],
      mimeTypes: [' Application/PDF ', ''],
      uploadMethods: ['multipart', 'presign'],
      sourceType: 'file',
    },
    { extensions: ['txt'], mimeTypes: [], uploadMethods: ['presign'], sourceType: 'text' },
  ],
};
const withoutPresign: UploadConfig = {
  ...config,
  uploadMethods: config.uploadMethods.map((method) => ({
    ...method,
    available: method.method === 'multipart',
  })),
};

const choose = (name: string, size: number, used = config) =>
  validateKnowledgeBaseUpload({ name, size, type: '' }, used);

test('chooses the method by type and size', () => {
  expect(choose('a.pdf', 5 * megabyte).method).toBe('multipart');
  expect(choose('A.PDF', 20 * megabyte).method).toBe('presign');
  expect(choose('a.txt', 1)).toMatchObject({ method: 'presign', sourceType: 'text' });
  expect(() => choose('a.pdf', 200 * megabyte)).toThrow('exceeds upload limit: a.pdf');
  expect(() => choose('a.txt', 1, withoutPresign)).toThrow('No available upload method');
  expect(() => choose('a.mp4', 1)).toThrow('Unsupported knowledge base file type: .mp4');
  expect(() => choose('README', 1)).toThrow('file type: no extension');
  expect(buildUploadAccept(config)).toBe('.pdf,.txt,.zip,application/pdf,application/zip');
  expect(buildUploadAccept(withoutPresign)).toBe('.pdf,.zip,application/pdf,application/zip');
});

const fileOf = (name: string, content: BlobPart = 'x') => new File([content], name);

test('adds the files of archives in their folders', async () => {
  const pathOf = vi.fn<() => Promise<string | null>>(async () => '/home/all.zip');
  const extract = vi.fn<(zip: string | Uint8Array) => Promise<object>>(async () => ({
    files: ['plans/a.txt', '计划/b.txt'].map((relativePath) => ({
      name: relativePath.split('/')[1],
      relativePath,
      data: new Uint8Array([1]),
    })),
  }));
  vi.stubGlobal('shell', { pathOf });
  vi.stubGlobal('desktopApi', { extractKnowledgeBaseZipArchive: extract });
  onTestFinished(() => void vi.unstubAllGlobals());
  const uploadFiles = vi.fn<(files: File[]) => Promise<void>>(async () => {});
  const uploadFolder = vi.fn<(items: unknown[]) => Promise<void>>(async () => {});
  const host = { extractZipArchive };
  const uploader = { uploadFiles, uploadFolder };
  const archive = fileOf('all.zip');
  await uploadSelection({ files: [archive, fileOf('c.txt')], host, uploader });
  const items = uploadFolder.mock.lastCall?.[0] as Parameters<typeof buildFolderEntries>[0];
  expect(buildFolderEntries(items, false).map(({ filePath }) => filePath)).toEqual([
    'c.txt',
    'plans/a.txt',
    '计划/b.txt',
  ]);
  expect(uploadFiles).not.toHaveBeenCalled();

  extract.mockResolvedValueOnce({ files: [] });
  await expect(uploadSelection({ files: [archive], host, uploader })).rejects.toThrow('no files');
  pathOf.mockResolvedValueOnce(null);
  extract.mockRejectedValueOnce(new Error('damaged'));
  await expect(extractZipArchive(archive)).rejects.toMatchObject({ reason: 'archive' });
  expect(extract.mock.lastCall).toEqual([new TextEncoder().encode('x')]);
  const tooLarge = { code: 'KNOWLEDGE_BASE_ARCHIVE_TOO_LARGE' };
  extract.mockRejectedValueOnce(Object.assign(new Error('too large'), tooLarge));
  await expect(extractZipArchive(archive)).rejects.toMatchObject({ reason: 'too-large' });
  const steps = [true, false];
  const shouldContinue = () => steps.shift() ?? false;
  uploadFolder.mockClear();
  await uploadSelection({ files: [archive], host, uploader, shouldContinue });
  expect(uploadFolder).not.toHaveBeenCalled();
});

test('leaves out the folder that holds all files only if asked', () => {
  const items = ['a/b/c.txt', 'a/d.txt'].map((relativePath) => ({
    file: fileOf('x'),
    relativePath,
  }));
  const paths = (strip: boolean) => buildFolderEntries(items, strip).map((each) => each.filePath);
  expect(paths(true)).toEqual(['b/c.txt', 'd.txt']);
  expect(paths(false)).toEqual(['a/b/c.txt', 'a/d.txt']);
  expect(() => buildFolderEntries([{ file: fileOf('x'), relativePath: '/' }], false)).toThrow(
    'Invalid folder file path',
  );
});

test('reads where to send a file without quoting the signed address', () => {
  const answer = { upload_url: 'HTTP://store.test/a?sig=1', uri: 's3://a' };
  expect(readPresignResponse(answer, 'https:')).toEqual({
    uploadUrl: 'https://store.test/a?sig=1',
    method: 'PUT',
    uri: 's3://a',
  });
  expect(readPresignResponse(answer, 'http:').uploadUrl).toBe(answer.upload_url);
  const read = () => readPresignResponse({ uploadUrl: 'https://store.test/?sig=secret' });
  expect(read).toThrow(/^presign response missing uploadUrl\/uri: uri$/);
  expect(
    buildSourceRegistration({ uri: 's3://a', fileName: 'a.pdf', fileSize: 3, path: '' }),
  ).toEqual({ uri: 's3://a', filename: 'a.pdf', size: 3 });
});

test('sends a file to the storage and reports why that failed', async () => {
  const received: string[] = [];
  const storage = createServer((request, response) => {
    response.setHeader('access-control-allow-origin', '*');
    response.setHeader('access-control-allow-methods', 'PUT');
    response.setHeader('access-control-allow-headers', '*');
    if (request.method === 'OPTIONS') return void response.end();
    let body = '';
    request.on('data', (piece) => (body += piece));
    request.on('end', () => {
      received.push(body);
      response.writeHead(request.url === '/full' ? 507 : 200).end();
    });
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void storage.close());
  await once(storage, 'listening');
  const address = `http://127.0.0.1:${(storage.address() as AddressInfo).port}`;
  const send = (path: string, signal?: AbortSignal) =>
    uploadToPresignedUrl({ uploadUrl: address + path, file: new Blob(['tea']), signal });
  await send('/a');
  await expect(send('/full')).rejects.toThrow('Jupa upload failed: HTTP 507');
  await expect(send('/a', AbortSignal.abort())).rejects.toThrow('Jupa upload aborted');
  expect(received).toHaveLength(2);
});
