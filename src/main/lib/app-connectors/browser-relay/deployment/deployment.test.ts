import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import * as fileSystem from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { calculateArtifactDigest, readArtifactVersion } from './artifact.ts';
import { parseDeploymentJournal, parseInstallSourceState } from './deployment-records.ts';
import { ExtensionDeployment } from './extension-deployment.ts';

const packaged = path.resolve('resources/browser-extension');

function copyExtension(worker?: unknown): string {
  const folder = path.join(temporaryDirectory(), 'extension');
  cpSync(packaged, folder, { recursive: true });
  if (worker !== undefined) {
    const manifest = { version: '1', background: { service_worker: worker } };
    writeFileSync(path.join(folder, 'manifest.json'), JSON.stringify(manifest));
  }
  return folder;
}

it.each([
  ['a/../b.js', 'Invalid extension resource path'],
  ['a//b.js', 'Invalid extension resource path'],
  ['a\\b.js', 'Invalid extension resource path'],
  ['c:b.js', 'Invalid extension resource path'],
  [5, 'Invalid extension resource path'],
  ['popup', 'Invalid extension resource type'],
  ['linked/popup.js', 'Invalid extension resource type'],
  ['empty.js', 'Empty extension resource'],
])('refuses an extension whose manifest names %j', async (resource, message) => {
  const folder = copyExtension(resource);
  writeFileSync(path.join(folder, 'empty.js'), '');
  symlinkSync(path.join(folder, 'popup'), path.join(folder, 'linked'));
  await expect(readArtifactVersion(fileSystem, folder)).rejects.toThrow(message);
});

it('tells copies apart by their files alone', async () => {
  const folder = copyExtension();
  const digest = () => calculateArtifactDigest(fileSystem, folder);
  const before = await digest();
  writeFileSync(path.join(folder, 'deployment.json'), '{}');
  expect(await digest()).toBe(before);
  renameSync(path.join(folder, 'popup/popup.css'), path.join(folder, 'popup/other.css'));
  expect(await digest()).not.toBe(before);
  symlinkSync('popup', path.join(folder, 'linked'));
  await expect(digest()).rejects.toThrow('symbolic link');
});

const id = '0b0a1a2b-1c2d-4e3f-8a4b-5c6d7e8f9a0b';
const journal = { schemaVersion: 2, hadTarget: true, phase: 'committed' };

it.each([journal, { ...journal, recovery: { id, saved: true } }])(
  'accepts the journal %j',
  (entry) => expect(parseDeploymentJournal(JSON.stringify(entry))).toEqual(entry),
);

it.each([
  { ...journal, phase: 'preparing', recovery: { id, saved: true } },
  { ...journal, recovery: { id: id.toUpperCase(), saved: true } },
  { ...journal, extra: 1 },
  { ...journal, schemaVersion: 1 },
])('refuses the journal %j', (entry) => {
  expect(() => parseDeploymentJournal(JSON.stringify(entry))).toThrow('Invalid deployment journal');
});

it.each([
  [[], 'must be an object'],
  [{ installSourceId: id, schemaVersion: 2 }, 'is invalid'],
  [{ installSourceId: id, schemaVersion: 1, more: 1 }, 'is invalid'],
])('refuses the install source %j', (state, message) => {
  expect(() => parseInstallSourceState(JSON.stringify(state))).toThrow(message);
});

it('replaces an outdated copy, and survives an interruption at any step', async () => {
  const userData = temporaryDirectory();
  const target = path.join(userData, 'browser-extension');
  const artifact = temporaryDirectory();
  const marker = path.join(artifact, 'worker.js');
  const manifest = { version: '1.0.0', background: { service_worker: 'worker.js' } };
  writeFileSync(path.join(artifact, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(marker, '// new');
  let stepsLeft = Infinity;
  let heldStep = -1;
  const counted =
    <Args extends unknown[], Result>(step: (...args: Args) => Promise<Result>) =>
    async (...args: Args): Promise<Result> => {
      if (stepsLeft-- <= 0) throw new Error('Power failure');
      if (heldStep-- === 0) throw new Error('Another program uses the file');
      return step(...args);
    };
  const create = () =>
    new ExtensionDeployment({
      fileSystem: {
        ...fileSystem,
        cp: counted(fileSystem.cp),
        rename: counted(fileSystem.rename),
        rm: counted(fileSystem.rm),
      },
      getArtifactPath: () => artifact,
      getInstallPath: () => target,
      getUserDataPath: () => userData,
      createInstallSourceId: randomUUID,
      track: () => {},
      showInFolder: async () => {},
      logger: silentLogger,
    });
  const deploy = async () => {
    const deployment = create();
    await deployment.deployChromeExtension('startup');
    return deployment.getPublishedExtensionDeployment();
  };
  expect(await create().revealChromeExtensionInstallFolder()).toMatchObject({
    reason: 'not_found',
  });
  const first = await deploy();
  expect(await deploy()).toEqual(first);

  for (let steps = 0; steps < 8; steps++) {
    writeFileSync(marker, `// ${steps}`);
    stepsLeft = steps;
    await deploy().catch(() => {});
    stepsLeft = Infinity;
    // The user's browser always finds a whole extension again after the next start.
    const next = await deploy();
    expect(next?.installSourceId).not.toBe(first?.installSourceId);
    expect(readFileSync(path.join(target, 'worker.js'), 'utf8')).toBe(`// ${steps}`);
    expect([`${target}.next`, `${target}.previous`].filter(existsSync)).toEqual([]);
  }
  // The old copy is moved away, but the new one cannot take its place.
  writeFileSync(marker, '// held');
  heldStep = 3;
  await expect(deploy()).rejects.toThrow('Another program');
  expect(readFileSync(path.join(target, 'worker.js'), 'utf8')).toBe('// 7');

  rmSync(target, { recursive: true });
  mkdirSync(path.join(userData, 'browser-relay'), { recursive: true });
  writeFileSync(path.join(userData, 'browser-relay/deployment-journal.json'), 'torn');
  expect(await deploy()).toMatchObject({ version: '1.0.0' });
});
