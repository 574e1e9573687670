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
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  skillDocumentName,
  skillDocumentPath,
} from './skill-document.ts';

const maxDepth = 8;
const maxDirectories = 4096;

/** Selects whether a skill is keyed by its document's name or by its folder name. */
type SkillKey = 'runtime-name' | 'selected-folder';

/** Collects the skills below these roots for a sandboxed engine. Skills that share a name are all dropped. */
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
      const skill = await readNamedSkillMd(skillDocumentPath(directory), parseSkillMdStrict);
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
      // A root may be missing, or be removed during the walk.
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return new Map(
    Array.from(found).flatMap(([key, [directory, ...others]]) =>
      directory && others.length === 0 ? [[key, directory] as const] : [],
    ),
  );
}

interface SkillAliasRequest {
  executionEnv: string;
  directories: Iterable<string>;
  sourceDir: string;
  subChatId: string;
}

/**
 * Registers the links in `sourceDir` as aliases of these skill directories, if the engine runs in the sandbox.
 */
export async function registerEngineVzxSkillAliases(
  { executionEnv, directories, sourceDir, subChatId }: SkillAliasRequest,
  store: Pick<ActiveSkillDirectoryStore, 'registerAlias'>,
): Promise<void> {
  if (executionEnv !== 'vzx') return;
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

/**
 * Links the skills directory into the home of the engine "codex". Throws rather than replace the user's files.
 */
export async function linkSkillsIntoCodexHome(
  engineHome: string,
  skillsDir: string,
): Promise<void> {
  await mkdir(engineHome, { recursive: true });
  const link = path.join(engineHome, 'skills');
  const stats = await lstat(link).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  if (stats?.isSymbolicLink()) {
    const target = path.resolve(engineHome, await readlink(link));
    if (target === path.resolve(skillsDir)) return;
    await unlink(link);
  } else if (stats?.isDirectory()) {
    await rmdir(link).catch((error: unknown) => {
      throw new Error('codex skills directory is not empty', { cause: error });
    });
  } else if (stats) {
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
