import { chmod, lstat, mkdir, readdir, realpath, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { NuvikWorkError } from '#shared/nuvikwork-error.ts';

/** Copies a folder of plain files. The check runs before each entry. */
export async function copyTree(
  source: string,
  destination: string,
  check: () => void,
): Promise<void> {
  await assertCopyDestination(source, destination);
  const copy = async (from: string, to: string): Promise<void> => {
    await mkdir(to, { mode: 0o700 });
    const entries = await readdir(from, { withFileTypes: true });
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      check();
      const [file, target] = [path.join(from, entry.name), path.join(to, entry.name)];
      if (entry.isSymbolicLink()) throw invalidInput('Skill resources cannot be symbolic links');
      if (entry.isDirectory()) {
        await copy(file, target);
        continue;
      }
      const { content, mode } = await readResource(file);
      await writeFile(target, content, { flag: 'wx', mode, flush: true });
      await chmod(target, mode);
    }
  };
  await copy(source, destination);
  check();
}

export async function readResource(file: string): Promise<{ content: Buffer; mode: number }> {
  const before = await lstat(file);
  if (!before.isFile()) throw invalidInput('Skill resources must be regular files');
  const handle = await openExamined(file, before);
  if (!handle) throw invalidInput('Skill resource changed while reading');
  try {
    const { mode } = await handle.stat();
    return { content: await handle.readFile(), mode: mode & 0o777 };
  } finally {
    await handle.close();
  }
}

/** Throws if the copy would lie inside its own source, and so never end. */
export async function assertCopyDestination(source: string, destination: string): Promise<void> {
  if (!(await lstat(source)).isDirectory()) {
    throw invalidInput('Skill source must be a plain directory');
  }
  const target = await realpath(destination).catch(async () =>
    path.join(await realpath(path.dirname(destination)), path.basename(destination)),
  );
  const root = await realpath(source);
  if (target !== root && !isPathInside(root, target)) return;
  throw invalidInput('Skill source cannot contain its copy destination');
}

export function invalidInput(message: string): NuvikWorkError {
  return new NuvikWorkError('INVALID_INPUT', message);
}
