import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { exportAwarenessArchive } from './export-archive.ts';
import { readContents } from './read-contents.ts';

useMemoryHome();

function fill(directory: string, files: Record<string, string>): string {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  return directory;
}

test('the archive holds the files of the agent, and replaces a file only when it is complete', async () => {
  openTestDatabase();
  const folder = temporaryDirectory();
  const savePath = path.join(folder, 'memory.zip');
  writeFileSync(savePath, 'earlier');
  const confirmedScope = testIdentityScope('exporter');
  await runWithTestIdentity(async () => {
    fill(getAwarenessDir(), {
      'SOUL.md': 'Kind',
      '.memory-meta.json': '{}',
      'memory/2025-01-02.md': '喝绿茶',
      'memory/old/2024-01-02.md': 'x',
    });
    await runWithTestIdentity(async () => {
      const stale = exportAwarenessArchive({ confirmedScope, savePath });
      await expect(stale).rejects.toThrow('IDENTITY_SCOPE_STALE');
    }, 'other');
    expect(readFileSync(savePath, 'utf8')).toBe('earlier');
    const { sizeBytes } = await exportAwarenessArchive({ confirmedScope, savePath });
    const archive = readFileSync(savePath);
    expect(archive.length).toBe(sizeBytes);
    const files = Object.entries(unzipSync(archive)).map(([name, bytes]) => [
      name,
      Buffer.from(bytes).toString(),
    ]);
    expect(Object.fromEntries(files)).toEqual({
      'SOUL.md': 'Kind',
      'memory/2025-01-02.md': '喝绿茶',
    });
    symlinkSync(savePath, path.join(getAwarenessDir(), 'USER.md'));
    const unsafe = exportAwarenessArchive({ confirmedScope, savePath });
    await expect(unsafe).rejects.toThrow('Unsafe memory archive entry');
    expect(readFileSync(savePath)).toEqual(archive);
    expect(readdirSync(folder)).toEqual(['memory.zip']);
  }, 'exporter');
});

test('memory comes from its own directory while it lies apart from the other files', async () => {
  const awareness = fill(temporaryDirectory(), { 'MEMORY.md': 'old', 'AGENTS.md': 'a' });
  const local = fill(temporaryDirectory(), { 'MEMORY.md': 'new', 'SOUL.md': 'x' });
  const entries = await readContents(awareness, local);
  expect(entries.map(({ name, bytes }) => `${name}: ${bytes.toString()}`)).toEqual([
    'AGENTS.md: a',
    'MEMORY.md: new',
  ]);
  expect(await readContents(path.join(local, 'missing'))).toEqual([]);
  const limits = { fileBytes: 10, totalBytes: 3, files: 10 };
  await expect(readContents(awareness, awareness, limits)).rejects.toThrow('exceeds size limit');
  symlinkSync(local, path.join(awareness, 'memory'));
  await expect(readContents(path.join(awareness, 'memory'))).rejects.toThrow('archive symlink');
  const linked = await readContents(awareness);
  expect(linked.map(({ name }) => name).toSorted()).toEqual(['AGENTS.md', 'MEMORY.md']);
  expect(existsSync(path.join(awareness, 'memory/SOUL.md'))).toBe(true);
});
