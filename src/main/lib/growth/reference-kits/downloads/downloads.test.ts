import { readdirSync, readFileSync, rmSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import type { LookupAddress } from 'node:dns';
import path from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, it, onTestFinished } from 'vitest';
import { startSecureServer, startServer } from '#test/http-servers.ts';
import { createTestNetworkRuntime } from '#test/network.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSafeLookup, isSafeReferenceKitAssetUrl } from './asset-urls.ts';
import {
  createAssetDownloader,
  createAssetRequest,
  planDownloadGroups,
  REFERENCE_KIT_ASSET_MAX_REDIRECTS,
  resolveReferenceKitAssetExtension,
} from './download-assets.ts';

const publicAddress: LookupAddress = { address: '93.184.215.14', family: 4 };
const publicAddress6: LookupAddress = { address: '2606:2800:21f:cb07::1', family: 6 };
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** Returns a lookup for which the system's resolver gives these answers one after another, and then the last again. */
function lookupOf(...answers: LookupAddress[][]) {
  const resolve = (_host: string, _options: object, callback: (...result: unknown[]) => void) =>
    callback(null, answers.length > 1 ? answers.shift() : answers[0]);
  return createSafeLookup(resolve as never);
}

it.each([
  ['https://cdn.example.com/a.png', true],
  ['http://93.184.215.14/a.png', true],
  ['https://[2606:2800:21f:cb07::1]/', true],
  ['ftp://example.com/a.png', false],
  ['file:///etc/passwd', false],
  ['https://user@example.com/', false],
  ['https://:secret@example.com/', false],
  ['http://localhost/', false],
  ['http://LOCALHOST./', false],
  ['http://a.localhost:8080/', false],
  ['http://127.0.0.1/', false],
  ['http://0x7f.1/', false],
  ['http://2130706433/', false],
  ['http://192.168.1.1/', false],
  ['http://169.254.169.254/latest/meta-data', false],
  ['http://[::1]/', false],
  ['http://[::ffff:127.0.0.1]/', false],
  ['http://[fd00::1]/', false],
  ['assets/a.png', false],
])('decides whether %s may be loaded', (url, isSafe) => {
  expect(isSafeReferenceKitAssetUrl(url)).toBe(isSafe);
});

it('resolves a host only if all of its addresses are public', async () => {
  const resolve = (answer: LookupAddress[], family?: number) =>
    promisify(lookupOf(answer))('host', { all: true, family });
  const both = [publicAddress, publicAddress6];
  expect(await resolve(both)).toEqual(both);
  expect(await resolve(both, 6)).toEqual([publicAddress6]);
  await expect(resolve([publicAddress], 6)).rejects.toThrow('address family unavailable');
  for (const answer of [
    [],
    [publicAddress, { address: '10.0.0.1', family: 4 }],
    [{ address: publicAddress.address, family: 6 }],
    [{ address: 'nonsense', family: 4 }],
  ]) {
    await expect(resolve(answer)).rejects.toThrow('asset address is not public');
  }
});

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
  async function startDownloads(answer: RequestListener, lookup = lookupOf([publicAddress])) {
    const seen: string[] = [];
    const port = await startServer((request, response) => {
      seen.push(request.url ?? '');
      answer(request, response);
    });
    const network = createTestNetworkRuntime();
    onTestFinished(() => network.reset());
    network.initialize({ proxy: `http://127.0.0.1:${port}` });
    const folder = temporaryDirectory();
    const request = createAssetRequest({ getNetwork: () => network, lookup });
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
    const last = REFERENCE_KIT_ASSET_MAX_REDIRECTS;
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

  it('ask no proxy for a host in the local network', async () => {
    const answer: RequestListener = (_request, response) => response.end(png);
    const lookup = lookupOf([{ address: '10.0.0.7', family: 4 }]);
    const { seen, run } = await startDownloads(answer, lookup);
    await expect(run('http://intranet.example.com/a.png')).rejects.toThrow('downloadFailed');
    expect(seen).toEqual([]);
  });

  it('connect to no other address than the one that was checked', async () => {
    let requests = 0;
    const port = await startServer((_request, response) => {
      requests += 1;
      response.end(png);
    });
    const network = createTestNetworkRuntime();
    onTestFinished(() => network.reset());
    // The name leads elsewhere as soon as it was checked.
    const lookup = lookupOf([publicAddress], [{ address: '127.0.0.1', family: 4 }]);
    const request = createAssetRequest({ getNetwork: () => network, lookup });
    await expect(request(`http://cdn.example.com:${port}/a.png`, undefined)).rejects.toMatchObject({
      cause: { message: 'Reference kit asset address is not public' },
    });
    expect(requests).toBe(0);
  });

  it('reach the development servers, which are on this computer', async () => {
    const host = 'cdn.example.test';
    const server = await startSecureServer([host], (_request, response) => response.end(png));
    const { port, authority: certificateAuthority, clientIdentity } = server;
    const addressMap = { hosts: { [host]: port }, certificateAuthority, clientIdentity };
    const network = createTestNetworkRuntime({ readAddressMap: () => addressMap });
    onTestFinished(() => network.reset());
    const request = createAssetRequest({ getNetwork: () => network, lookup: lookupOf([]) });
    expect((await request(`https://${host}/a.png`, undefined)).status).toBe(200);
  });
});
