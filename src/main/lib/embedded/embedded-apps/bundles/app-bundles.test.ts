import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildZip, serveFiles } from '#main/lib/system/test/archives.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AppBundles, findBundleFile } from './app-bundles.ts';
import { saveEmbeddedAppResourceFileFromUrl } from './resource-files.ts';

test('installs the bundle that the configuration names, and nothing else', async () => {
  const root = path.join(temporaryDirectory(), 'bundles');
  const events: unknown[] = [];
  const bundles = new AppBundles({
    root: () => root,
    fetch,
    track: (event) => void events.push(event),
    log: silentLogger,
  });
  const { origin, files, requests } = await serveFiles();
  const archive = await buildZip({ 'index.html': 'Plums', 'data/list.json': '[]' });
  files.set('/plums.zip', archive);
  const sha256 = sha256Hex(archive);
  const source = { route: 'plums', url: `${origin}/plums.zip`, sha256, sizeBytes: archive.length };

  await expect(bundles.ensure({ ...source, sha256: 'a'.repeat(64) })).rejects.toThrow('DIGEST');
  await expect(bundles.ensure({ ...source, sizeBytes: archive.length + 1 })).rejects.toThrow(
    'BUNDLE_INVALID',
  );
  expect(readdirSync(root)).toEqual([]);
  const [directory] = await Promise.all([bundles.ensure(source), bundles.ensure(source)]);
  expect(await bundles.ensure(source)).toBe(directory);
  expect(requests).toHaveLength(3);
  expect(readFileSync(path.join(directory, 'index.html'), 'utf8')).toBe('Plums');
  expect(events).toMatchObject([
    { event_type: 'embedded_app_download_failed', reason: 'DOWNLOAD_DIGEST_MISMATCH' },
    { event_type: 'embedded_app_download_failed', reason: 'BUNDLE_INVALID' },
  ]);

  await bundles.prune(new Set([sha256]));
  expect(existsSync(directory)).toBe(true);
  await bundles.prune(new Set());
  expect(existsSync(directory)).toBe(false);
});

test('gives out the files of a bundle only', async () => {
  const root = temporaryDirectory();
  const bundle = path.join(root, 'bundles/one');
  for (const folder of [bundle, path.join(root, 'bundles-other')]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'plum.txt'), 'Plum');
  }
  writeFileSync(path.join(root, 'secret.txt'), 'Secret');
  symlinkSync(path.join(root, 'secret.txt'), path.join(bundle, 'link.txt'));
  expect(await findBundleFile(bundle, '/plum.txt')).toBe(path.join(bundle, 'plum.txt'));
  for (const name of ['/link.txt', '/..%2f..%2fsecret.txt', '/', '/%']) {
    expect(await findBundleFile(bundle, name)).toBeUndefined();
  }

  const save = (name: string, file: string) =>
    saveEmbeddedAppResourceFileFromUrl(name, pathToFileURL(path.join(root, file)).href, root);
  const { filePath } = await save('../../picked.txt', 'bundles/one/plum.txt');
  expect(path.basename(filePath)).toBe('picked.txt');
  expect(path.dirname(path.dirname(filePath))).toBe(path.join(root, 'files'));
  expect(readFileSync(filePath, 'utf8')).toBe('Plum');
  for (const file of ['bundles-other/plum.txt', 'secret.txt', 'bundles/one/link.txt']) {
    await expect(save('x', file)).rejects.toThrow('Resource url escapes embedded app bundle root');
  }
  const signedIn = 'https://x.example/?ticket=secret';
  await expect(saveEmbeddedAppResourceFileFromUrl('x', signedIn, root)).rejects.toThrow(
    /^Invalid file url: https:\/\/x\.example\/$/,
  );
});
