import type { Dirent } from 'node:fs';
import { chmod, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isHarmlessSetting } from '#main/lib/permissions/git-programs.ts';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import { assertUnmoved, withPinnedPath } from '#platform/system/judged-path.ts';
import { errorCode } from '#shared/errors.ts';
import { isGitName, isRepository } from './find-repositories.ts';

/** Git only stores data in these entries of a repository. What it runs programs for has other names. */
const dataEntry =
  /^(?:objects|refs|reftable|logs|info|branches|modules|lfs|index|sharedindex\.\w+|packed-refs|shallow|description|(?:[A-Z]+_)*(?:HEAD|MSG|EDITMSG|MODE|RR|MERGE)|.*\.off)$/;

export const maxConfigBytes = 1024 * 1024;

/**
 * Reduces a repository that a sandboxed command has created to its data and harmless settings: with anything else, the
 * user's next "git status" there could run programs outside the sandbox. Returns what was switched off.
 */
export async function disarmRepository(repository: string): Promise<string[]> {
  const judged = await assertUnmoved(repository);
  await unlock(judged);
  // Another command may still run, and could put a link to one of the user's own repositories here.
  return withPinnedPath(judged, (pinned) =>
    disarmFolder(pinned, { isNamedGit: isGitName(path.basename(repository)), isInside: false }),
  );
}

/** A command may have closed a folder to this check, and could leave it open to Git. */
async function unlock(folder: string): Promise<void> {
  const { mode } = await stat(folder);
  if ((mode & 0o700) !== 0o700) await chmod(folder, (mode & 0o777) | 0o700);
}

/** A repository can lie anywhere in another one, and a ".git" file can lead there. */
async function disarmFolder(
  folder: string,
  place: { isNamedGit: boolean; isInside: boolean },
): Promise<string[]> {
  const read = () => readdir(folder, { withFileTypes: true });
  const entries = await read().catch(async () => {
    await unlock(folder);
    return read();
  });
  const isGitDirectory = place.isNamedGit || isRepository(entries.map((entry) => entry.name));
  const isInside = place.isInside || isGitDirectory;
  const disarmEntry = async (entry: Dirent): Promise<string[]> => {
    let { name } = entry;
    const disarmed: string[] = [];
    if (!entry.isFile() && !entry.isDirectory()) {
      if (!isInside) return [];
      // Git writes its messages and logs through links.
      await unlock(folder);
      await rm(path.join(folder, name));
      return [name];
    }
    if (isGitDirectory && !dataEntry.test(name)) {
      const file = path.join(folder, name);
      if (name === 'config' && entry.isFile()) return disarmConfig(file);
      if (!(await isHookSamples(file))) {
        disarmed.push(name);
        await setAside(file);
        name += '.off';
      }
    }
    if (!entry.isDirectory()) return disarmed;
    const isNamedGit = isGitName(name);
    const inner = await disarmFolder(path.join(folder, name), { isNamedGit, isInside });
    return [...disarmed, ...inner.map((entryName) => path.join(name, entryName))];
  };
  const results = await Promise.allSettled(entries.map(disarmEntry));
  // One failure must not keep the others from being disarmed. What has gone was set aside by another entry's name.
  const failure = results.find(
    (result) => result.status === 'rejected' && errorCode(result.reason) !== 'ENOENT',
  );
  if (failure?.status === 'rejected') throw failure.reason;
  return results.flatMap((result) => (result.status === 'fulfilled' ? result.value : []));
}

async function isHookSamples(folder: string): Promise<boolean> {
  if (path.basename(folder) !== 'hooks') return false;
  const names = await readdir(folder).catch(() => ['']);
  return names.every((name) => name.endsWith('.sample'));
}

/** Renames a file or folder, so that the user can look at it and put it back. */
export async function setAside(file: string): Promise<void> {
  await unlock(path.dirname(file));
  await rm(`${file}.off`, { recursive: true, force: true });
  await rename(file, `${file}.off`);
}

async function disarmConfig(file: string): Promise<string[]> {
  const text = await readSmallFile(file, maxConfigBytes);
  const { kept, removed } =
    text === undefined ? { kept: '', removed: ['config'] } : keepHarmlessSettings(text);
  if (removed.length === 0) return [];
  await setAside(file);
  await writeFile(file, kept, { flag: 'wx' });
  return removed;
}

/** Leaves out every line of a repository's configuration that is not surely a harmless setting. */
function keepHarmlessSettings(config: string): { kept: string; removed: string[] } {
  const removed: string[] = [];
  let section = '';
  let isContinued = false;
  const isHarmless = (line: string): boolean => {
    const wasContinued = isContinued;
    // The next line then belongs to this setting, whatever it looks like.
    isContinued = /\\\r?$/.test(line);
    const text = line.trim();
    const header = /^\[([\w.-]+)(?:\s+"([^"\\]*)")?\]$/.exec(text);
    // A line that is not understood may begin another section.
    const [, name] = /^([a-z][\w-]*)(?:\s*=.*)?$/i.exec(text) ?? [];
    const setting = name ? `${section}.${name.toLowerCase()}` : text;
    if (!wasContinued && !isContinued) {
      if (text === '' || /^[#;]/.test(text)) return true;
      if (header) {
        const [, kind = '', subsection] = header;
        section = kind.toLowerCase() + (subsection === undefined ? '' : `.${subsection}`);
        return true;
      }
      if (isHarmlessSetting(setting)) return true;
    }
    // An unusual header may have opened a section that was not understood here.
    if (text.startsWith('[')) section = '';
    if (!wasContinued) removed.push(setting);
    return false;
  };
  const kept = config.split('\n').filter(isHarmless).join('\n');
  return { kept, removed };
}
