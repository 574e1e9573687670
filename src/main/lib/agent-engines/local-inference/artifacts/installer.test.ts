import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { readdir, rename } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { aggregateArtifactSetProgress } from './artifact-progress.ts';
import { ensureOwnedRoot } from './install-root.ts';
import { LocalInferenceArtifactInstaller } from './installer.ts';
import { replaceDirectory } from './replace-directory.ts';
import { modelFileName, offerModel, runtimeFileName } from './test/offered-model.ts';
import type { ArtifactManifest, ArtifactProgressEvent } from './types.ts';
import { ownerMarker } from './verification.ts';

type Answer = (name: string, body: Buffer, response: ServerResponse) => boolean;

/** Serves the folder's files. `answer` returns whether it has handled a request itself. */
async function download(
  { folder, manifest }: { folder: string; manifest: ArtifactManifest },
  answer: Answer = () => false,
) {
  const requests: string[] = [];
  const port = await startServer(({ url = '', headers }, response) => {
    const name = decodeURIComponent(url.slice(1));
    const start = Number(/bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0);
    requests.push(start > 0 ? `${name} from ${start}` : name);
    const body = readFileSync(path.join(folder, name)).subarray(start);
    response.statusCode = start > 0 ? 206 : 200;
    if (!answer(name, body, response)) response.end(body);
  });
  const local = pathToFileURL(`${folder}/`).href;
  const text = JSON.stringify(manifest).replaceAll(local, `http://127.0.0.1:${port}/`);
  return { requests, manifest: JSON.parse(text) as ArtifactManifest };
}

const installer = (options = {}) =>
  new LocalInferenceArtifactInstaller({ fetch, retryDelaysMs: [0, 0], ...options });
const aborted = { name: 'AbortError', message: 'Artifact preparation was aborted' };

test('installs what it downloads, and replaces only what is damaged', async () => {
  const offered = await offerModel();
  const installDirectory = path.join(temporaryDirectory(), 'local-inference/installed');
  let interrupted: ServerResponse | undefined;
  const { manifest, requests } = await download(offered, (name, body, response) => {
    if (name !== modelFileName || interrupted) return false;
    interrupted = response;
    response.write(body.subarray(0, 1000));
    return true;
  });
  const local = installer();
  const events: ArtifactProgressEvent[] = [];
  local.onProgress((event) => {
    events.push(event);
    if (event.kind === 'model' && event.receivedBytes > 0) interrupted?.destroy();
    throw new Error('A listener cannot break a preparation');
  });
  expect(await local.restore(manifest, installDirectory)).toBeUndefined();
  const installed = await local.prepare({ manifest, installDirectory });
  expect(requests).toEqual([runtimeFileName, modelFileName, `${modelFileName} from 1000`]);
  expect(events.filter(({ stage }) => stage === 'completed').map(({ kind }) => kind)).toEqual([
    'runtime',
    'model',
  ]);
  expect(events.at(-2)).toMatchObject({ stage: 'completed', percent: 100 });
  expect((await readdir(installDirectory)).toSorted()).toEqual([
    ownerMarker.name,
    'model',
    'ready.json',
    'runtime',
  ]);
  expect(JSON.parse(readFileSync(path.join(installDirectory, 'ready.json'), 'utf8'))).toEqual({
    schemaVersion: 1,
    manifestId: manifest.id,
    manifestVersion: manifest.version,
    runtimeArtifactSha256: manifest.runtime.sha256,
    runtimeExecutableSha256: manifest.runtime.executableSha256,
    modelArtifactSha256: manifest.model.sha256,
  });
  expect(await installer().restore(manifest, installDirectory)).toEqual(installed);
  const newer = { ...manifest, version: `${manifest.version}-2` };
  expect(await installer().restore(newer, installDirectory)).toBeUndefined();

  requests.length = 0;
  writeFileSync(path.join(installed.runtimeRoot, 'lib/ggml.dll'), 'LIBRARY');
  expect(await installer().restore(manifest, installDirectory)).toBeUndefined();
  expect(await local.prepare({ manifest, installDirectory })).toEqual(installed);
  expect(requests).toEqual([runtimeFileName]);
  expect(readFileSync(path.join(installed.runtimeRoot, 'lib/ggml.dll'), 'utf8')).toBe('library');
  await local.remove(installDirectory);
  expect(existsSync(installDirectory)).toBe(false);
});

test('goes on after a pause, and ends when it is cancelled', async () => {
  const offered = await offerModel();
  const installDirectory = path.join(temporaryDirectory(), 'installed');
  let isHeld = true;
  const { manifest, requests } = await download(offered, (name, body, response) => {
    if (name !== modelFileName || !isHeld) return false;
    response.write(body.subarray(0, 1000));
    return true;
  });
  const local = installer();
  const received = () =>
    new Promise<void>((resolve) => {
      const stop = local.onProgress(({ kind, receivedBytes }) => {
        if (kind !== 'model' || receivedBytes === 0) return;
        stop();
        resolve();
      });
    });
  const start = () => local.prepare({ manifest, installDirectory });
  let reached = received();
  const cancelled = start();
  await expect(start()).rejects.toThrow('already running');
  await reached;
  local.pause();
  await Promise.all([expect(cancelled).rejects.toMatchObject(aborted), local.cancel()]);

  reached = received();
  const installing = start();
  await reached;
  local.pause();
  isHeld = false;
  local.resume();
  const { modelPath } = await installing;
  expect(readFileSync(modelPath)).toEqual(readFileSync(path.join(offered.folder, modelFileName)));
  expect(requests.filter((name) => name.startsWith(runtimeFileName))).toHaveLength(1);
});

test('starts a damaged download over, and refuses a damaged source', async () => {
  const { folder, manifest } = await offerModel();
  const installDirectory = temporaryDirectory();
  const local = installer();
  await ensureOwnedRoot(installDirectory);
  const staged = path.join(installDirectory, 'staging/model', modelFileName);
  mkdirSync(path.dirname(staged), { recursive: true });
  writeFileSync(staged, Buffer.alloc(manifest.model.sizeBytes));
  const { modelPath } = await local.prepare({ manifest, installDirectory });
  expect(readFileSync(modelPath, 'utf8')).toMatch(/^weights/);

  const other = { ...manifest, model: { ...manifest.model, sha256: '0'.repeat(64) } };
  await expect(local.prepare({ manifest: other, installDirectory })).rejects.toThrow(
    'Artifact SHA-256 mismatch for Small-Model',
  );
  expect(await local.restore(manifest, installDirectory)).toBeDefined();
  writeFileSync(path.join(folder, modelFileName), 'short');
  await expect(local.prepare({ manifest: other, installDirectory })).rejects.toThrow(
    `Artifact size mismatch for Small-Model: expected ${manifest.model.sizeBytes}, got 5`,
  );
});

test('ends a download when the server has another file', async () => {
  const offered = await offerModel();
  const { manifest, requests } = await download(offered);
  writeFileSync(path.join(offered.folder, modelFileName), 'short');
  const installDirectory = temporaryDirectory();
  await expect(installer().prepare({ manifest, installDirectory })).rejects.toThrow(
    'the server has another file by now',
  );
  expect(requests).toEqual([runtimeFileName, modelFileName]);
});

test('leaves an installed file alone that an interrupted installation has used', async () => {
  const { manifest } = await offerModel();
  const installDirectory = temporaryDirectory();
  const { modelPath } = await installer().prepare({ manifest, installDirectory });
  const staged = path.join(installDirectory, 'staging/model', modelFileName);
  mkdirSync(path.dirname(staged), { recursive: true });
  linkSync(modelPath, staged);
  const { source } = await offerModel({ model: 'other '.repeat(40_000) });
  const { model } = source.configuration;
  const larger = { ...manifest, model: { ...model, sha256: '0'.repeat(64) } };
  await expect(installer().prepare({ manifest: larger, installDirectory })).rejects.toThrow(
    'SHA-256 mismatch',
  );
  expect(await installer().restore(manifest, installDirectory)).toBeDefined();
});

test('uses a model that another folder has', async () => {
  const { folder, manifest } = await offerModel();
  const modelReuseDirectory = temporaryDirectory();
  renameSync(path.join(folder, modelFileName), path.join(modelReuseDirectory, modelFileName));
  const local = installer({ modelReuseDirectory });
  const installDirectory = temporaryDirectory();
  const { modelPath } = await local.prepare({ manifest, installDirectory });
  expect(readFileSync(modelPath, 'utf8')).toMatch(/^weights/);
});

test('keeps the earlier directory when the new one cannot take its place', async () => {
  const { manifest } = await offerModel();
  const root = temporaryDirectory();
  const target = path.join(root, 'runtime');
  const fill = (name: string): string => {
    mkdirSync(path.join(root, name));
    writeFileSync(path.join(root, name, 'content'), name);
    return path.join(root, name);
  };
  const read = (): string => readFileSync(path.join(target, 'content'), 'utf8');
  fill('runtime');
  let failures = 0;
  const renameDirectory = async (source: string, destination: string): Promise<void> => {
    if (destination === target && failures > 0) {
      failures -= 1;
      throw new Error('The folder is in use');
    }
    await rename(source, destination);
  };
  const staged = fill('staged');
  failures = 1;
  await expect(replaceDirectory(staged, target, renameDirectory)).rejects.toThrow(
    'The folder is in use',
  );
  expect(read()).toBe('runtime');
  await replaceDirectory(staged, target, renameDirectory);
  expect(read()).toBe('staged');
  expect(await readdir(root)).toEqual(['runtime']);

  failures = 2;
  await expect(replaceDirectory(fill('next'), target, renameDirectory)).rejects.toThrow(
    'the previous directory was retained at its backup path',
  );
  expect(existsSync(target)).toBe(false);
  // The next preparation finds the directory that was kept.
  writeFileSync(path.join(root, ownerMarker.name), ownerMarker.text);
  const refused = { ...manifest, model: { ...manifest.model, sizeBytes: 1 } };
  await expect(installer().prepare({ manifest: refused, installDirectory: root })).rejects.toThrow(
    'Artifact size mismatch',
  );
  expect(read()).toBe('staged');
});

test('touches no folder of others', async () => {
  const local = installer();
  const root = temporaryDirectory();
  const folder = path.join(root, 'folder');
  await local.remove(folder);
  await ensureOwnedRoot(folder);
  await ensureOwnedRoot(folder);
  writeFileSync(path.join(folder, ownerMarker.name), 'something else');
  await expect(ensureOwnedRoot(folder)).rejects.toThrow('has an invalid owner marker');
  await expect(local.remove(folder)).rejects.toThrow(
    'Refusing to remove an unowned local inference directory',
  );
  await expect(ensureOwnedRoot(root)).rejects.toThrow('is not empty and has no owner marker');
  const file = path.join(root, 'file');
  writeFileSync(file, '');
  await expect(ensureOwnedRoot(file)).rejects.toThrow('must be a regular directory');
  await expect(local.remove(file)).rejects.toThrow(
    'Refusing to remove an unowned local inference path',
  );
  await expect(local.remove('/')).rejects.toThrow('must be an absolute path to a folder');
});

test('limits the number of progress events, and adds up several files', async () => {
  expect(() => installer({ progressIntervalMs: -1 })).toThrow('Invalid artifact progress interval');
  const { manifest } = await offerModel();
  const part = { ...manifest.model, sizeBytes: 100 };
  const several = {
    ...manifest,
    model: { ...part, additionalFiles: [{ ...part, id: 'second', sizeBytes: 300 }] },
  };
  const local = installer({ progressIntervalMs: 60_000 });
  const events: string[] = [];
  const listener = ({ stage, receivedBytes, totalBytes, percent }: ArtifactProgressEvent): void =>
    void events.push(`${stage} ${receivedBytes}/${totalBytes} ${percent}%`);
  local.onProgress(aggregateArtifactSetProgress(several, listener));
  const first = { ...part, kind: 'model' as const };
  const second = { ...first, id: 'second', sizeBytes: 300 };
  for (const bytes of [0, 10, 20]) local.emitProgress(first, 'downloading', bytes);
  local.emitProgress(first, 'completed', 100);
  local.emitProgress(second, 'downloading', 200);
  expect(events).toEqual([
    'downloading 0/400 0%',
    'completed 100/400 25%',
    'downloading 300/400 75%',
  ]);
});
