import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { Lease } from '#main/lib/system/lease.ts';
import { errorCode } from '#shared/errors.ts';
import type { CloudSnapshot } from '../client/snapshot.ts';

/** Returns the texts of the memory files that the snapshot describes, by their relative paths. */
export function projectRolloutLocalMemory(
  snapshot: Pick<CloudSnapshot, 'core' | 'records'>,
): Map<string, string> {
  const files = new Map(
    snapshot.core.files.map(({ path: file, content }) => [relativeOf(file), content]),
  );
  const daily = snapshot.records
    .filter(({ scope, source }) => scope === 'daily' && source)
    .toSorted((a, b) => a.source!.from - b.source!.from);
  for (const { memory, source } of daily) {
    const file = relativeOf(source!.path);
    const before = files.get(file);
    files.set(file, before === undefined ? memory : `${before}\n\n${memory}`);
  }
  return files;
}

/** Brings the directory up to date. Files that have not changed keep their times, so nothing is indexed again. */
export async function writeProjectedFiles(
  directory: string,
  files: ReadonlyMap<string, string>,
  lease: Lease,
): Promise<void> {
  await mkdir(path.join(directory, 'memory'), { recursive: true, mode: 0o700 });
  for (const [name, text] of files) {
    const file = path.join(directory, name);
    if ((await readIfExists(file)) === text) continue;
    await lease.writeFile(file, text);
  }
  for (const name of await readdir(path.join(directory, 'memory'))) {
    if (name.endsWith('.md') && !files.has(`memory/${name}`)) {
      lease.removeFile(path.join(directory, 'memory', name));
    }
  }
}

/** Deletes the memory files and their backups. Everything else in the directory stays. */
export async function removeMemoryFiles(directory: string): Promise<void> {
  const files = ['MEMORY.md', 'USER.md'];
  const backups = files.map((name) => `.${name}.reflection-bak`);
  for (const name of [...files, ...backups, 'memory']) {
    await rm(path.join(directory, name), { recursive: true, force: true });
  }
}

async function readIfExists(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** The service names the files, so a name must not lead out of the directory. */
function relativeOf(file: string): string {
  const relative = file.slice(1);
  if (!/^(?:memory\/)?[\w-]+\.md$/.test(relative)) throw new Error('Invalid cloud memory file');
  return relative;
}
