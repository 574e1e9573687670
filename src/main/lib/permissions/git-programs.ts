import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { readGit } from '#main/lib/data/projects/git-remote.ts';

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

/** Returns whether a setting such as "core.bare" is surely harmless in a repository from elsewhere. */
export function isHarmlessSetting(name: string): boolean {
  return harmlessSettings.some((pattern) => pattern.test(name));
}

/** Lists the settings and hooks with which the repository of a folder may have Git run other programs. */
export async function listGitPrograms(folder: string): Promise<string[]> {
  const directory = await readGit(folder, ['rev-parse', '--git-common-dir']);
  if (!directory) return [];
  const settings = await readGit(folder, ['config', '--local', '--includes', '--list']);
  const hooks = await readdir(path.resolve(folder, directory, 'hooks')).catch(() => []);
  return [
    ...settings.split('\n').filter((line) => line && !isHarmlessSetting(line.split('=', 1)[0]!)),
    ...hooks.filter((name) => !name.endsWith('.sample')).map((name) => `hooks/${name}`),
  ];
}
