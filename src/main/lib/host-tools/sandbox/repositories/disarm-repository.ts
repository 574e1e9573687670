import { chmod, lstat, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { assertUnmoved, type JudgedPath, withPinnedPath } from '#platform/system/judged-path.ts';
import { isGitName, isRepository } from './find-repositories.ts';

/** Git only stores data in these entries of a repository. What it runs programs for has other names. */
const dataEntry =
  /^(?:objects|refs|reftable|logs|info|branches|modules|lfs|index|packed-refs|shallow|description|(?:[A-Z]+_)*(?:HEAD|MSG|EDITMSG|MODE|RR|MERGE)|.*\.off)$/;

/** These settings of a repository run no program and fetch nothing by themselves. */
const harmlessSettings = [
  /^core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|safecrlf|quotepath|longpaths|abbrev|compression|sparsecheckout|sparsecheckoutcone|untrackedcache)$/,
  /^extensions\.(?:objectformat|compatobjectformat|refstorage|preciousobjects|noop)$/,
  /^remote\..*\.(?:url|pushurl|fetch|push|prune|prunetags|tagopt|mirror)$/,
  /^branch\..*\.(?:remote|merge|rebase|pushremote|description)$/,
  /^submodule\.(?:.*\.)?(?:url|active|branch|ignore|recurse)$/,
  /^(?:user|author|committer)\.(?:name|email|useconfigonly)$/,
  /^(?:advice|color|status|log)\.[\w.-]+$/,
  /^(?:init\.defaultbranch|pull\.(?:rebase|ff)|push\.(?:default|autosetupremote)|merge\.(?:ff|conflictstyle)|fetch\.prune|rebase\.autostash|gc\.auto|lfs\.repositoryformatversion)$/,
];
const maxConfigBytes = 1024 * 1024;

/**
 * Reduces a repository that a sandboxed command has created to its data and harmless settings: with anything else, the
 * user's next "git status" there could run programs outside the sandbox. Returns what was switched off.
 */
export async function disarmRepository(repository: string): Promise<string[]> {
  // What a ".git" file names is a repository of its own.
  if (!(await lstat(repository)).isDirectory()) return [];
  const disarmed: string[] = [];
  const failures: unknown[] = [];
  // A repository can lie anywhere in another one, and a ".git" file can lead there.
  const folders = [{ folder: repository, isInRepository: false }];
  for (const { folder, isInRepository } of folders) {
    try {
      const found = await withPinnedPath(await openFolder(folder), (pinned) =>
        disarmFolder(pinned, isInRepository, isGitName(path.basename(folder))),
      );
      const toPath = (name: string): string => path.join(folder, name);
      disarmed.push(...found.disarmed.map((name) => path.relative(repository, toPath(name))));
      for (const name of found.subfolders) {
        folders.push({ folder: toPath(name), isInRepository: found.isInRepository });
      }
    } catch (error) {
      // The other folders must be checked all the same.
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return disarmed;
}

/** Another command may still run, and could put a link to one of the user's own repositories here. */
async function openFolder(folder: string): Promise<JudgedPath> {
  const judged = await assertUnmoved(folder);
  const { mode } = await lstat(judged);
  // The command may have closed the folder to this check, and could leave it open to Git.
  if ((mode & 0o700) !== 0o700) await chmod(judged, (mode & 0o777) | 0o700);
  return judged;
}

async function disarmFolder(folder: string, isInside: boolean, isNamedGit: boolean) {
  const entries = await readdir(folder, { withFileTypes: true });
  const isGitDirectory = isNamedGit || isRepository(entries.map((entry) => entry.name));
  const isInRepository = isInside || isGitDirectory;
  const disarmed: string[] = [];
  const subfolders: string[] = [];
  for (const entry of entries) {
    const { name } = entry;
    const file = path.join(folder, name);
    if (!entry.isDirectory() && !entry.isFile()) {
      if (!isInRepository) continue;
      // Git writes its messages and logs through links.
      await rm(file);
      disarmed.push(name);
    } else if (isGitDirectory && name === 'config' && entry.isFile()) {
      disarmed.push(...(await disarmConfig(file)));
    } else if (isGitDirectory && !dataEntry.test(name) && !(await isHookSamples(file))) {
      await setAside(file);
      disarmed.push(name);
      if (entry.isDirectory()) subfolders.push(`${name}.off`);
    } else if (entry.isDirectory()) subfolders.push(name);
  }
  return { isInRepository, disarmed, subfolders };
}

async function isHookSamples(folder: string): Promise<boolean> {
  if (path.basename(folder) !== 'hooks') return false;
  const names = await readdir(folder).catch(() => ['']);
  return names.every((name) => name.endsWith('.sample'));
}

async function setAside(file: string): Promise<void> {
  await rm(`${file}.off`, { recursive: true, force: true });
  await rename(file, `${file}.off`);
}

async function disarmConfig(file: string): Promise<string[]> {
  const { size } = await lstat(file);
  const text =
    size > maxConfigBytes ? undefined : await readFile(file, 'utf8').catch(() => undefined);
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
    const [, name = text] = /^([a-z][\w-]*)(?:\s*=.*)?$/i.exec(text) ?? [];
    const setting = `${section}.${name.toLowerCase()}`;
    if (!wasContinued && !isContinued) {
      if (text === '' || /^[#;]/.test(text)) return true;
      if (header) {
        const [, kind = '', subsection] = header;
        section = kind.toLowerCase() + (subsection === undefined ? '' : `.${subsection}`);
        return true;
      }
      if (harmlessSettings.some((pattern) => pattern.test(setting))) return true;
    }
    // An unusual header may have opened a section that was not understood here.
    if (text.startsWith('[')) section = '';
    if (!wasContinued) removed.push(setting);
    return false;
  };
  const kept = config.split('\n').filter(isHarmless).join('\n');
  return { kept, removed };
}
