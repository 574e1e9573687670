import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestRuntime } from '../test/test-runtime.ts';
import { extractZipEntry } from './archives.ts';
import { parseArtifact, parseMacPluginArtifact } from './artifacts.ts';
import { syncComputerUseSkills } from './skills-sync.ts';
import { WindowsRuntime } from './windows-runtime.ts';

function write(file: string, content: string | Buffer): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

test('a Windows update stays pending until promoted, and is discarded once no longer pinned', async () => {
  const { runtime, paths, release } = await createTestRuntime('win32');
  const windows = new WindowsRuntime({ paths, log });
  expect(await runtime.ensureComputerUseBinary()).toBe(paths.getVersionedExecutable('1', 'amd64'));
  await release('2');
  const update = await runtime.checkAndUpdateComputerUseBinary();
  expect(update).toEqual({ updated: true, version: '2', previousVersion: '1' });
  await release('3');
  expect(await windows.promotePendingWindowsRuntime()).toBe(false);
  expect([windows.getVersion(), windows.getPendingVersion()]).toEqual(['1', undefined]);
  await runtime.ensureComputerUseBinary();
  expect(windows.getVersion()).toBe('3');

  const record = { version: '3', arch: 'amd64', path: process.execPath, updatedAt: '' };
  write(paths.inHome('current.json'), JSON.stringify(record));
  expect(runtime.isPresent()).toBe(false);
});

test('arm64 Windows refuses an executable for another processor', async () => {
  const { runtime } = await createTestRuntime('win32', 'arm64');
  await expect(runtime.ensureComputerUseBinary()).rejects.toThrow('1/arm64 is not an arm64');
  expect(() => runtime.resolveComputerUseBinary()).toThrow('computer-use-arm64-unavailable.exe');
});

test('a failed download backs off and is reported once, and a tampered one is refused', async () => {
  const { runtime, server, failures, waits } = await createTestRuntime('win32');
  server.files.clear();
  await expect(runtime.ensureComputerUseBinary()).rejects.toThrow('已重试 3 次）：HTTP 404');
  expect(waits).toEqual([1000, 2000]);
  server.files.set('/runtime.zip', await buildZip({ 'computer-use.exe': 'evil' }));
  await expect(runtime.ensureComputerUseBinary()).rejects.toThrow('DIGEST_MISMATCH');
  expect(failures).toMatchObject([{ attempts: 3 }, { failureType: 'integrity_error' }]);
  expect(runtime.isPresent()).toBe(false);
});

test('an archive in the package is installed without the network', async () => {
  const { runtime, server, resourcesDirectory } = await createTestRuntime('darwin');
  const file = path.join(resourcesDirectory, 'offline-artifacts/computer-use/runtime.zip');
  write(file, server.files.get('/runtime.zip')!);
  await runtime.ensureComputerUseBinary();
  expect([await runtime.getLocalComputerUseVersion(), server.requests]).toEqual(['1', []]);
});

test.each(['TeamIdentifier=THEIRS', 'code object is not signed at all'])(
  'a plug-in whose signature says "%s" is reinstalled, and refused if that does not help',
  async (signature) => {
    const { runtime, server, signatures, toolCalls } = await createTestRuntime('darwin');
    signatures.push(signature);
    await runtime.ensureComputerUseBinary();
    expect(server.requests).toHaveLength(2);
    expect(toolCalls).toContain('tccutil reset Accessibility test.runtime');
    signatures.push(...Array.from({ length: 10 }, () => signature));
    await expect(runtime.ensureComputerUseBinary()).rejects.toThrow('did not complete');
  },
);

test('malformed entries and archives are refused', async () => {
  const entry = { version: '1', url: 'https://a.test/b', sha256: 'a'.repeat(64) };
  for (const bad of [{ version: '' }, { url: 'ftp://a' }, { sha256: undefined }]) {
    expect(() => parseArtifact({ ...entry, ...bad }, 'x')).toThrow(`x.${Object.keys(bad)[0]}`);
  }
  for (const filename of ['a..zip', '/a.zip']) {
    expect(() => parseMacPluginArtifact({ ...entry, filename }, 'x', entry.url)).toThrow(
      'filename',
    );
  }
  const target = path.join(temporaryDirectory(), 'a');
  await expect(extractZipEntry(await buildZip({ ab: '' }), 'a', target)).rejects.toThrow('"a"');
});

test("the skill sync updates its own skills and leaves the user's alone", async () => {
  const [stage, skills] = [temporaryDirectory(), temporaryDirectory()];
  for (const name of ['guide/SKILL.md', 'mine/SKILL.md', '.hidden/SKILL.md', 'file']) {
    write(path.join(stage, name), 'staged');
  }
  write(path.join(skills, 'mine/SKILL.md'), 'own');
  await syncComputerUseSkills(stage, skills, log);
  write(path.join(skills, 'guide/stale.md'), '');
  expect(await syncComputerUseSkills(stage, skills, log)).toEqual({ synced: ['guide'] });
  expect(existsSync(path.join(skills, 'guide/stale.md'))).toBe(false);
  expect(readFileSync(path.join(skills, 'mine/SKILL.md'), 'utf8')).toBe('own');

  // The user has switched the skill off.
  const guide = path.join(skills, 'guide/SKILL.md');
  write(guide, '---\ndisabled: true\n---\nold');
  await syncComputerUseSkills(stage, skills, log);
  expect(readFileSync(guide, 'utf8')).toBe('---\ndisabled: true\n---\nstaged');
});
