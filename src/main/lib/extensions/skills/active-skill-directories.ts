import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';

/**
 * Remembers which skills the agents of each conversation have loaded, so that a sandbox lets them read exactly
 * those.
 */
export class ActiveSkillDirectoryStore {
  readonly #directories = new ConversationMap<Set<string>>();
  /** Maps each conversation's alias paths to the directories that they stand for. */
  readonly #aliases = new ConversationMap<Map<string, string>>();

  activate(subChatId: string, directory: string): void {
    const known = this.#directories.get(subChatId) ?? new Set();
    this.#directories.set(subChatId, known.add(path.resolve(directory)));
  }

  getDirectories(subChatId: string): string[] {
    return [...(this.#directories.get(subChatId) ?? [])];
  }

  registerAlias(subChatId: string, alias: string, target: string): void {
    const known = this.#aliases.get(subChatId) ?? new Map<string, string>();
    this.#aliases.set(subChatId, known.set(path.resolve(alias), path.resolve(target)));
  }

  /** Returns the aliases that still resolve to a loaded skill. */
  getReadonlyAliases(subChatId: string): string[] {
    const active = this.#directories.get(subChatId);
    return Array.from(this.#aliases.get(subChatId) ?? [])
      .filter(([alias, target]) => active?.has(target) && readRealPath(alias) === target)
      .map(([alias]) => alias);
  }
}

function readRealPath(file: string): string | undefined {
  try {
    return realpathSync(file);
  } catch {
    return undefined;
  }
}

export const activeSkillDirectoryStore = new ActiveSkillDirectoryStore();

/** Returns the folder of the enabled skill with that name, or undefined if it is a link to somewhere else. */
export async function resolveActiveSkillDirectory(
  skills: readonly InstalledSkill[],
  name: string,
): Promise<string | undefined> {
  const enabled = skills.filter(({ disabled }) => !disabled);
  const skill =
    enabled.find((known) => known.name === name) ??
    enabled.find(({ folderName }) => folderName === name);
  if (!skill) return undefined;
  const directory = await realpath(skill.path);
  const parent = await realpath(path.dirname(skill.path));
  // A link must not grant read access to all skills, or to a folder elsewhere in the user's files.
  return directory !== parent && isPathInside(parent, directory) ? directory : undefined;
}
