import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeFiles } from '../../sandbox/test/files.ts';
import { DownloadManager, type DownloadOptions } from './download-manager.ts';
import { fetchLocalAwareAsset } from './remote-assets.ts';

async function setUp() {
  const assetsDirectory = temporaryDirectory();
  const asset = writeFiles(assetsDirectory, {
    'a b': 'offline',
    'hello.zst': Buffer.from('28b52ffd200529000068656c6c6f', 'hex'),
  });
  const manager = new DownloadManager({ log: createCategoryLogger('Test'), assetsDirectory });
  const port = await startServer(({ url }, response) => {
    if (url === '/moved') response.writeHead(302, { location: '/file' }).end();
    else if (url === '/circle') response.writeHead(302, { location: url }).end();
    else if (url === '/endless') response.write('x', () => manager.cancel('id'));
    else response.writeHead(url === '/file' ? 200 : 404, { 'content-length': 7 }).end('content');
  });
  const origin = `http://127.0.0.1:${port}`;
  const directory = temporaryDirectory();
  return { manager, asset, assetsDirectory, origin, directory, file: path.join(directory, 'file') };
}

test('downloads follow redirects or read the offline store, and report progress unless silent', async () => {
  const { manager, origin, file } = await setUp();
  const percentages: number[] = [];
  manager.init(() => [{ send: (_channel, { percent }) => percentages.push(percent) }]);
  const expectedMd5 = createHash('md5').update('content').digest('hex').toUpperCase();
  expect(await manager.download(`${origin}/moved`, file, { expectedMd5 })).toEqual({
    success: true,
    bytesDownloaded: 7,
  });
  expect(percentages.splice(0).at(-1)).toBe(100);
  await manager.download('remote-asset://a%20b?version=1', file, { silent: true });
  expect([readFileSync(file, 'utf8'), percentages]).toEqual(['offline', []]);
});

test.each<[string, DownloadOptions, string]>([
  ['/file', { maxBytes: 6 }, 'Download exceeds size limit'],
  ['/file', { expectedMd5: '00' }, 'MD5 mismatch'],
  ['/circle', {}, 'The address redirects without end'],
  ['/missing', {}, 'Download failed: HTTP 404'],
  ['/endless', { downloadId: 'id' }, 'Download cancelled'],
])('a failed download of %s with %o leaves nothing', async (name, options, error) => {
  const { manager, origin, file, directory } = await setUp();
  expect(await manager.download(origin + name, file, options)).toMatchObject({
    success: false,
    error,
  });
  expect(readdirSync(directory)).toEqual([]);
});

test('offline addresses stay inside the asset directory', async () => {
  const { assetsDirectory } = await setUp();
  const names = ['a%20b', 'missing', '..%2F..%2Fetc/passwd', 'a%00', '%', '.'];
  const responses = await Promise.all(
    names.map((name) => fetchLocalAwareAsset(`remote-asset://${name}`, {}, assetsDirectory)),
  );
  expect(responses.map(({ status }) => status)).toEqual([200, 404, 400, 400, 400, 400]);
  expect(await responses[0]?.text()).toBe('offline');
});

test('decompression names the step that failed', async () => {
  const { manager, asset, file, directory } = await setUp();
  await manager.decompressZstdFile(asset('hello.zst'), file);
  expect(readFileSync(file, 'utf8')).toBe('hello');
  await expect(manager.decompressZstdFile(asset('a b'), file)).rejects.toThrow(
    'Decompression failed: ',
  );
  await expect(manager.decompressZstdFile(asset('missing'), file)).rejects.toThrow('Read failed: ');
  await expect(
    manager.decompressZstdFile(asset('hello.zst'), `${file}/missing/file`),
  ).rejects.toThrow('Write failed: ');
  expect(readdirSync(directory)).toEqual([]);
});
