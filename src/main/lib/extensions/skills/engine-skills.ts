import {
  lstat,
  mkdir,
  opendir,
  readlink,
  realpath,
  rmdir,
  symlink,
  unlink,
} from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import type { ActiveSkillDirectoryStore } from './active-skill-directories.ts';
import { readNamedSkillMd, skillDocumentName } from './skill-document.ts';

const maxDepth = 8;
const maxDirectories = 4096;

/** By which name a skill is known: the one in its document, or that of its folder. */
type SkillKey = 'runtime-name' | 'selected-folder';

/** The skills below these folders, for an engine in a sandbox. Of several with one name, it gets none. */
export async function collectEngineVzxSkills(
  roots: readonly string[],
  keyMode: SkillKey = 'runtime-name',
): Promise<Map<string, string>> {
  const visited = new Set<string>();
  const found = new Map<string, string[]>();
  const visit = async (directory: string, depth: number): Promise<void> => {
    if (depth > maxDepth || visited.size >= maxDirectories || visited.has(directory)) return;
    visited.add(directory);
    if (await isFile(path.join(directory, skillDocumentName))) {
      const skill = await readNamedSkillMd(directory);
      if (!skill || skill.header.disabled) return;
      const key = keyMode === 'runtime-name' ? skill.header.name : path.basename(directory);
      found.set(key, [...(found.get(key) ?? []), directory]);
      return;
    }
    for await (const entry of await opendir(directory)) {
      const isHidden = entry.name.startsWith('.') || entry.name === 'node_modules';
      if (entry.isDirectory() && !isHidden)
        await visit(path.join(directory, entry.name), depth + 1);
    }
  };
  for (const root of roots) {
    try {
      await visit(await realpath(root), 0);
    } catch (error) {
      // It was never there, or has gone while we looked.
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return new Map(
    Array.from(found).flatMap(([key, [directory, ...others]]) =>
      directory && others.length === 0 ? [[key, directory] as const] : [],
    ),
  );
}

/** Tells the sandbox under which other paths, links in `sourceDir`, the engine knows these skills. */
export async function registerEngineVzxSkillAliases(
  {
    directories,
    sourceDir,
    subChatId,
  }: { directories: Iterable<string>; sourceDir: string; subChatId: string },
  store: Pick<ActiveSkillDirectoryStore, 'registerAlias'>,
): Promise<void> {
  for (const directory of new Set(directories)) {
    const alias = path.join(sourceDir, path.basename(directory));
    const target = await realpath(alias).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    if (alias !== directory && target === directory) {
      store.registerAlias(subChatId, alias, directory);
    }
  }
}

/** Lets the engine "codex" find the skills in its home. What the user keeps there is not touched. */
export async function linkSkillsIntoCodexHome(
  engineHome: string,
  skillsDir: string,
): Promise<void> {
  await mkdir(engineHome, { recursive: true });
  const link = path.join(engineHome, 'skills');
  const facts = await lstat(link).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  if (facts?.isSymbolicLink()) {
    const target = path.resolve(engineHome, await readlink(link));
    if (target === path.resolve(skillsDir)) return;
    await unlink(link);
  } else if (facts?.isDirectory()) {
    await rmdir(link).catch((error: unknown) => {
      throw new Error('codex skills directory is not empty', { cause: error });
    });
  } else if (facts) {
    throw new Error('codex skills path is not a directory link');
  }
  await symlink(path.resolve(skillsDir), link, 'junction');
}

async function isFile(file: string): Promise<boolean> {
  try {
    return (await lstat(file)).isFile();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
