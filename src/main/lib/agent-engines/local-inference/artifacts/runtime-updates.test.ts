import { readdirSync, writeFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  assertRuntimeReleaseCompatible,
  fetchRuntimeUpdateManifest,
  loadRuntimeUpdateState,
  type RuntimeRelease,
} from './runtime-updates.ts';
import { offerModel } from './test/offered-model.ts';
import type { ArtifactManifest } from './types.ts';

const updateSource = 'https://updates.example/llama.json?channel=stable';

/** Returns a `fetch` that finds the update source on this computer. */
async function serve(answer: RequestListener) {
  const port = await startServer(answer);
  return (input: string | URL | Request, init?: RequestInit) => {
    const address = new Request(input).url;
    return fetch(address.replace('https://updates.example', `http://127.0.0.1:${port}`), init);
  };
}

function releaseFor({ runtime, platform, architecture }: ArtifactManifest): RuntimeRelease {
  const sourceUrl = `https://updates.example/sha256/${runtime.sha256}/llama.zip`;
  const libraries = runtime.requiredFiles.map((file) => ({
    ...file,
    executableFormat: { kind: 'pe' as const, machine: architecture },
  }));
  return {
    baselineRuntimeId: runtime.id,
    platform,
    architecture,
    runtime: { ...runtime, id: 'llama-b8000', sourceUrl, requiredFiles: libraries },
  };
}

test('offers a release until it is accepted, and remembers it for its baseline', async () => {
  const { manifest: baseline } = await offerModel();
  const dataDirectory = temporaryDirectory();
  const release = releaseFor(baseline);
  const addresses: string[] = [];
  const send = await serve(({ url = '', headers }, response) => {
    addresses.push(`${url} ${headers['cache-control']}`);
    response.end(JSON.stringify(release));
  });
  const updates = await loadRuntimeUpdateState({ baseline, dataDirectory });
  expect(updates.runtimeArtifact).toBeUndefined();
  const load = (manifest: ArtifactManifest) =>
    loadRuntimeUpdateState({ baseline: manifest, dataDirectory });
  await updates.accept();
  expect(await updates.check(updateSource, send)).toEqual(release.runtime);
  expect((await load(baseline)).runtimeArtifact).toBeUndefined();
  expect(await updates.check(updateSource, send)).toEqual(release.runtime);
  await updates.accept();
  expect(await updates.check(updateSource, send)).toBeUndefined();
  expect(new Set(addresses).size).toBe(3);
  expect(addresses[0]).toMatch(/^\/llama\.json\?channel=stable&llamaUpdate=[\da-f-]{36} no-cache$/);

  expect((await load(baseline)).runtimeArtifact).toEqual(release.runtime);
  const other = { ...baseline, runtime: { ...baseline.runtime, id: 'llama-b9000' } };
  expect((await load(other)).runtimeArtifact).toBeUndefined();
  const folder = path.join(dataDirectory, 'runtime-updates');
  const [cache = ''] = readdirSync(folder);
  writeFileSync(
    path.join(folder, cache),
    JSON.stringify({ ...release, baselineRuntimeId: 'other' }),
  );
  expect((await load(baseline)).runtimeArtifact).toBeUndefined();
});

test('refuses a release that does not fit', async () => {
  const { manifest: baseline } = await offerModel();
  const release = releaseFor(baseline);
  const { runtime } = release;
  const check = (changes: object) => () =>
    assertRuntimeReleaseCompatible({ ...release, ...changes }, baseline);
  check({})();
  expect(check({ baselineRuntimeId: 'other' })).toThrow('Incompatible runtime release');
  expect(check({ architecture: 'arm64' })).toThrow('Incompatible runtime release');
  const { sha256 } = runtime;
  for (const sourceUrl of [
    `https://updates.example/llama.zip?file=/${sha256}/`,
    `https://updates.example/${'0'.repeat(64)}/llama.zip`,
    `https://user@updates.example/${sha256}/llama.zip`,
    `http://127.0.0.1/${sha256}/llama.zip`,
  ]) {
    expect(check({ runtime: { ...runtime, sourceUrl } })).toThrow(
      'Runtime archive is not content addressed',
    );
  }
  expect(check({ runtime: { ...runtime, executableSha256: undefined } })).toThrow(
    'Runtime executable SHA-256 is required',
  );
  const library = { relativePath: 'NEW.DLL', sha256, sizeBytes: 1 };
  const requiredFiles = [...runtime.requiredFiles, library];
  expect(check({ runtime: { ...runtime, requiredFiles } })).toThrow(
    'Runtime PE architecture is missing or incompatible',
  );
});

test('refuses an answer that is late, redirected or too large', async () => {
  const request = async (answer: RequestListener, timeoutMs?: number) =>
    fetchRuntimeUpdateManifest(updateSource, await serve(answer), timeoutMs);
  await expect(
    request((_request, response) => void response.writeHead(302, { location: '/other' }).end()),
  ).rejects.toThrow('fetch failed');
  await expect(request((_request, response) => void response.writeHead(503).end())).rejects.toThrow(
    'Runtime version check unavailable',
  );
  await expect(
    request((_request, response) => void response.end(`{}${' '.repeat(1024 * 1024)}`)),
  ).rejects.toThrow('Runtime manifest exceeds its limit');
  await expect(request((_request, response) => void response.write('{'), 50)).rejects.toThrow(
    'Runtime version check timed out',
  );
  for (const address of ['http://updates.example/', 'https://user:secret@updates.example/', 'x']) {
    await expect(fetchRuntimeUpdateManifest(address, fetch)).rejects.toThrow(
      'Invalid runtime update source',
    );
  }
});
