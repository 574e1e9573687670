import { readdirSync, readFileSync, rmSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import path from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { maxRedirects } from '#platform/system/follow-redirects.ts';
import { startServer } from '#test/http-servers.ts';
import { createTestNetworkRuntime, lookupOf } from '#test/network.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  createAssetDownloader,
  createAssetRequest,
  planDownloadGroups,
  resolveReferenceKitAssetExtension,
} from './download-assets.ts';

const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

it('fetches each address once, whatever the number of files', () => {
  const job = (url: string, target: string, expectedBytes: number | null = null) => ({
    url: `https://cdn.example.com/${url}`,
    target,
    expectedBytes,
  });
  const local = { url: 'http://127.0.0.1/', target: '/kit/x', expectedBytes: null };
  const groups = planDownloadGroups([
    local,
    job('a', '/kit/1'),
    job('b', '/kit/2'),
    job('a', '/kit/3'),
  ]);
  expect([...groups.values()].map(({ jobIndex, jobs }) => [jobIndex, jobs.length])).toEqual([
    [2, 2],
    [3, 1],
  ]);
  expect(planDownloadGroups([job('a', '/kit/1'), job('a', '/kit/2/../1')]).size).toBe(1);
  const invalid = [
    [job('a', '/kit/1'), job('b', '/kit/1')],
    [job('a', '/kit/1', -1)],
    [job('a', '/kit/1', 1.5)],
  ];
  for (const jobs of invalid) expect(() => planDownloadGroups(jobs)).toThrow('invalidResponse');
});

it.each([
  ['image/jpeg; charset=binary', 'a.png', '', 'jpg'],
  ['text/html', 'a.png', '', undefined],
  ['application/octet-stream', 'a.DOCX', '', 'docx'],
  ['application/octet-stream', 'a.exe', 'MZ', undefined],
  ['application/octet-stream', 'a', png, 'png'],
  [null, 'a', '\0\0\0\x20ftypisom', 'mp4'],
  ['text/plain', 'a', '%PDF-1.7', 'pdf'],
  ['', 'png', 'text', undefined],
])('takes the extension for %s and %s from the first that is known', async (...given) => {
  const [type, name, head, extension] = given;
  const readHead = async () => Buffer.from(head);
  expect(await resolveReferenceKitAssetExtension(type, name, readHead)).toBe(extension);
});

describe('downloads', () => {
  /** Sends each request to a proxy, which gives the answer itself. */
  async function startDownloads(answer: RequestListener) {
    const seen: string[] = [];
    const port = await startServer((request, response) => {
      seen.push(request.url ?? '');
      answer(request, response);
    });
    const network = createTestNetworkRuntime({ lookup: lookupOf('93.184.215.14') });
    onTestFinished(() => network.reset());
    network.initialize({ proxy: `http://127.0.0.1:${port}` });
    const folder = temporaryDirectory();
    const request = createAssetRequest(() => network.getFetch());
    const run = (url: string, expectedBytes: number | null = null, maxTotalBytes?: number) =>
      createAssetDownloader(
        request,
        maxTotalBytes,
      )([
        { url, target: path.join(folder, 'a/1'), expectedBytes },
        { url, target: path.join(folder, 'b/2'), expectedBytes },
      ]);
    return { folder, seen, run };
  }
  const url = 'http://cdn.example.com/a';

  it('follow a few redirects and write every file', async () => {
    const last = maxRedirects;
    const { folder, seen, run } = await startDownloads((request, response) => {
      const hop = Number(new URL(request.url ?? '', url).searchParams.get('hop'));
      if (hop < last) response.writeHead(302, { location: `/a?hop=${hop + 1}` }).end();
      else response.writeHead(200, { 'content-type': 'image/png' }).end(png);
    });
    const files = await run(url, png.length);
    expect(files.map(({ file, size }) => [path.relative(folder, file), size])).toEqual([
      [path.join('a', '1.png'), png.length],
      [path.join('b', '2.png'), png.length],
    ]);
    expect(files.every(({ file }) => readFileSync(file).equals(png))).toBe(true);
    expect(seen.at(-1)).toBe(`${url}?hop=${last}`);
    expect(seen).toHaveLength(last + 1);
    await expect(run(`${url}?hop=-1`)).rejects.toThrow('downloadFailed');
    rmSync(folder, { recursive: true });
    const tooSmall = 2 * png.length - 1;
    await expect(run(url, null, tooSmall)).rejects.toThrow('downloadFailed');
  });

  it.each([
    ['redirects to this computer', { location: 'http://127.0.0.1/a.png' }, 302],
    ['redirects to a local file', { location: 'file:///etc/passwd' }, 307],
    ['redirects to nowhere', {}, 301],
    ['is missing', { 'content-type': 'image/png' }, 404],
    ['has another size', { 'content-type': 'image/png' }, 200],
  ])('fail without a trace for a file that %s', async (_what, headers, status) => {
    const { folder, seen, run } = await startDownloads((_request, response) => {
      response.writeHead(status, headers).end('body');
    });
    await expect(run(url, 5)).rejects.toMatchObject({ code: 'downloadFailed' });
    expect(seen).toHaveLength(1);
    const left = readdirSync(folder, { recursive: true, withFileTypes: true });
    expect(left.filter((entry) => entry.isFile())).toEqual([]);
  });
});
