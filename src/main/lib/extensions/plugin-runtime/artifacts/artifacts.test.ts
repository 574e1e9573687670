import { existsSync, mkdirSync, readFileSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readPluginSnapshot } from '../read-snapshot.ts';
import { kitFiles, writeFiles } from '../test/plugin-fixture.ts';
import { ArtifactBuilds, publishArtifact } from './artifact-builds.ts';
import { readArtifactMarker, sealArtifactTree, writePrivateFile } from './artifact-files.ts';
import {
  ArtifactLeases,
  combinePluginRuntimeArtifactLeases,
  removeArtifactTree,
} from './artifact-leases.ts';
import { PluginArtifactStore } from './plugin-artifacts.ts';
import { createTemporaryDirectory } from './temporary-directory.ts';

const marker = { schemaVersion: 1, artifactId: 'a', sourceTreeDigest: 'd', policyVersion: 1 };

function writeArtifact(directory: string, changes = {}): string {
  return writeFiles(directory, { '.complete': { ...marker, ...changes }, 'root/file': 'x' });
}

test('only one of two builders publishes an artifact, and the other joins it', async () => {
  const root = temporaryDirectory();
  const target = path.join(root, 'target');
  const publish = (name: string, changes?: object) =>
    publishArtifact(writeArtifact(path.join(root, name), changes), target, marker, {
      retryDelaysMs: [1],
    });
  expect(await publish('one')).toBe('built');
  expect(await publish('two')).toBe('joined');
  expect(await readArtifactMarker(target, { ...marker, policyVersion: 2 })).toBeUndefined();

  await removeArtifactTree(target);
  writeArtifact(target, { policyVersion: 0 });
  await expect(publish('three')).rejects.toThrow(/ENOTEMPTY|EEXIST/);

  const denied = Object.assign(new Error('locked'), { code: 'EPERM' });
  const locked = {
    platform: 'win32' as const,
    retryDelaysMs: [1],
    rename: () => Promise.reject(new Error('unused')),
    readMarker: () => Promise.reject(denied),
  };
  await expect(publishArtifact('a', 'b', marker, locked)).rejects.toThrow('unused');
  locked.rename = () => Promise.reject(denied);
  await expect(publishArtifact('a', 'b', marker, locked)).rejects.toThrow('locked');
});

test('a plugin that two sessions need at the same time is copied once', async () => {
  const directory = temporaryDirectory();
  const rootPath = writeFiles(path.join(directory, 'kit'), kitFiles);
  const snapshot = await readPluginSnapshot([{ rootPath, source: 'custom' }], silentLogger);
  const builds = new ArtifactBuilds({ remove: removeArtifactTree, limit: 1 });
  const withPermit = vi.spyOn(builds, 'withPermit');
  const store = new PluginArtifactStore(path.join(directory, 'cache'), { builds });
  const acquire = () => store.acquire(snapshot.plugins[0]!, snapshot);
  const [one, two] = await Promise.all([acquire(), acquire()]);
  expect(two.pluginRoot).toBe(one.pluginRoot);
  expect(withPermit).toHaveBeenCalledTimes(1);
});

test('a sealed artifact in use is removed when its last lease ends', async () => {
  const root = temporaryDirectory();
  const [one, two] = ['one', 'two'].map((name) => writeArtifact(path.join(root, name)));
  await sealArtifactTree(path.join(one!, 'root'));
  const leases = new ArtifactLeases();
  const acquire = leases.acquirePluginRuntimeArtifactLease;
  const first = acquire([two!, one!, one!]);
  const both = combinePluginRuntimeArtifactLeases([first, acquire([one!])]);
  expect(both.artifactRoots).toEqual([one, two]);
  const kept = both.retain();
  expect(await leases.tryRemoveArtifactTarget(one!)).toBe('deferred');
  await both.release();
  await both.release();
  expect(() => both.retain()).toThrow('Cannot retain a released');
  expect(existsSync(one!)).toBe(true);
  await kept.release();
  expect(existsSync(one!)).toBe(false);
  expect(existsSync(two!)).toBe(true);
  await leases.whileBuilding(two!, async () => {
    expect(await leases.tryRemoveArtifactTarget(two!)).toBe('deferred');
  });
  expect(await leases.tryRemoveArtifactTarget(two!)).toBe('removed');
  expect(await leases.tryRemoveArtifactTarget(two!)).toBe('removed');
});

test('builds that a crash has left are removed once they are old', async () => {
  const root = temporaryDirectory();
  const [old, fresh, other] = ['.build-aaaaaa', '.build-bbbbbb', 'objects'].map((name) => {
    mkdirSync(path.join(root, name));
    return path.join(root, name);
  });
  utimesSync(old!, 0, 0);
  utimesSync(other!, 0, 0);
  const builds = new ArtifactBuilds({ remove: removeArtifactTree });
  const sweep = builds.cleanupStaleTemporaryArtifacts(root);
  expect(await sweep).toEqual({ removedCount: 1, failedCount: 0, deferredCount: 0 });
  expect([old, fresh, other].map((directory) => existsSync(directory!))).toEqual([
    false,
    true,
    true,
  ]);
  expect(builds.cleanupStaleTemporaryArtifacts(root)).toBe(sweep);
});

test('a path that is too long for Windows still gets its temporary directory', async () => {
  const asked: string[] = [];
  const system = {
    platform: 'win32' as const,
    mkdtemp: async (prefix: string) => {
      asked.push(prefix);
      return `${prefix}abcdef`;
    },
  };
  const long = `C:\\${'a'.repeat(250)}\\`;
  expect(await createTemporaryDirectory(long, system)).toBe(`${long}abcdef`);
  expect(await createTemporaryDirectory(String.raw`C:\a\.build-`, system)).toBe(
    String.raw`C:\a\.build-abcdef`,
  );
  expect(asked).toEqual([`\\\\?\\${long}`, String.raw`C:\a\.build-`]);
});

test('a private file is written once and never changed', async () => {
  const file = path.join(temporaryDirectory(), 'a/b');
  await writePrivateFile(file, 'one');
  await writePrivateFile(file, 'one');
  await expect(writePrivateFile(file, 'two')).rejects.toThrow('content mismatch');
  expect(readFileSync(file, 'utf8')).toBe('one');
});
