import { realpathSync } from 'node:fs';
import path from 'node:path';

/**
 * Remembers which skills the agents of each conversation have loaded, so that a sandbox lets them read exactly
 * those.
 */
export class ActiveSkillDirectoryStore {
  readonly #directories = new Map<string, Set<string>>();
  /** Other paths by which an agent knows a skill, and the directories that they stand for. */
  readonly #aliases = new Map<string, Map<string, string>>();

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

  /** Those that lead to a loaded skill. A link that was led elsewhere since does not count. */
  getReadonlyAliases(subChatId: string): string[] {
    const active = this.#directories.get(subChatId);
    return Array.from(this.#aliases.get(subChatId) ?? [])
      .filter(([alias, target]) => active?.has(target) && readRealPath(alias) === target)
      .map(([alias]) => alias);
  }

  clearSession(subChatId: string): void {
    this.#directories.delete(subChatId);
    this.#aliases.delete(subChatId);
  }

  clear(): void {
    this.#directories.clear();
    this.#aliases.clear();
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
