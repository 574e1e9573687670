import { lstat, readdir, readFile, rename } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { assertUnmoved, withPinnedPath } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

/** These settings of a repository run no program. Git has many others that do, and gets new ones. */
const harmlessSettings = [
  /^core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|safecrlf|quotepath|longpaths|abbrev|compression|sparsecheckout|sparsecheckoutcone|untrackedcache)$/,
  /^extensions\.(?:objectformat|compatobjectformat|refstorage|partialclone|preciousobjects|noop)$/,
  /^remote\..*\.(?:url|pushurl|fetch|push|prune|prunetags|tagopt|mirror|promisor|partialclonefilter)$/,
  /^branch\..*\.(?:remote|merge|rebase|pushremote|description)$/,
  /^submodule\.(?:.*\.)?(?:url|active|branch|ignore|recurse)$/,
  /^(?:user|author|committer)\.(?:name|email|useconfigonly)$/,
  /^(?:advice|color|status|log)\.[\w.-]+$/,
  /^(?:init\.defaultbranch|pull\.(?:rebase|ff)|push\.(?:default|autosetupremote)|merge\.(?:ff|conflictstyle)|fetch\.prune|rebase\.autostash|gc\.auto|lfs\.repositoryformatversion)$/,
];
const dataFolders = new Set(['objects', 'refs', 'logs']);
const comment = '# Switched off, because a sandboxed command has written it: ';

/**
 * Switches off what makes Git run programs in a repository that a sandboxed command has created: the user's next "git
 * status" there would run them outside the sandbox. Returns what was switched off.
 */
export async function disarmRepository(repository: string): Promise<string[]> {
  // What a ".git" file names is a repository of its own.
  if (!(await lstat(repository)).isDirectory()) return [];
  // Another command may still run, and could put a link to one of the user's own repositories here.
  return withPinnedPath(await assertUnmoved(repository), (pinned) => disarmFolder(pinned, pinned));
}

async function disarmFolder(folder: string, repository: string): Promise<string[]> {
  const disarmed: string[] = [];
  const setAside = async (file: string): Promise<void> => {
    await rename(file, `${file}.off`);
    disarmed.push(path.relative(repository, file));
  };
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const file = path.join(folder, entry.name);
    if (dataFolders.has(entry.name) || /\.(?:off|sample)$/.test(entry.name)) continue;
    const isHook = path.basename(folder) === 'hooks' && !entry.isDirectory();
    const isLink = entry.isSymbolicLink() && entry.name !== 'HEAD';
    if (isHook || isLink) await setAside(file);
    else if (entry.isDirectory()) disarmed.push(...(await disarmFolder(file, repository)));
    else if (/^config(?:\.worktree)?$/.test(entry.name)) {
      // A submodule names its files' folder. Elsewhere, a checkout could replace the user's own files.
      const mayWorkIn = (place: string): boolean =>
        isPathInside(path.dirname(repository), path.resolve(folder, place));
      const { text, removed } = keepHarmlessSettings(await readFile(file, 'utf8'), mayWorkIn);
      if (removed.length > 0) await writeFileAtomic(file, text, { mode: 0o644 });
      disarmed.push(...removed);
    } else if (entry.name === 'commondir') {
      const shared = path.resolve(folder, (await readFile(file, 'utf8')).trim());
      if (!isPathInside(repository, shared)) await setAside(file);
    }
  }
  return disarmed;
}

/** Comments out every line of a repository's configuration that is not surely a harmless setting. */
function keepHarmlessSettings(
  config: string,
  mayWorkIn: (folder: string) => boolean,
): { text: string; removed: string[] } {
  const removed: string[] = [];
  let section = '';
  let isContinued = false;
  const lines = config.split('\n').map((line) => {
    const wasContinued = isContinued;
    // The next line then belongs to this setting, whatever it looks like.
    isContinued = /\\\r?$/.test(line);
    const text = line.trim();
    const header = /^\[([\w.-]+)(?:\s+"([^"\\]*)")?\]$/.exec(text);
    const [, name = text, value = ''] = /^([a-z][\w-]*)(?:\s*=\s*(.*))?$/i.exec(text) ?? [];
    const setting = `${section}.${name.toLowerCase()}`;
    if (!wasContinued && !isContinued) {
      if (text === '' || /^[#;]/.test(text)) return line;
      if (header) {
        const [, kind = '', subsection] = header;
        section = kind.toLowerCase() + (subsection === undefined ? '' : `.${subsection}`);
        return line;
      }
      if (harmlessSettings.some((pattern) => pattern.test(setting))) return line;
      if (setting === 'core.worktree' && mayWorkIn(value)) return line;
    }
    // An unusual header may have opened a section that was not understood here.
    if (text.startsWith('[')) section = '';
    if (!wasContinued) removed.push(setting);
    return comment + line;
  });
  return { text: lines.join('\n'), removed };
}
