import { mkdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BuiltinSkillLists } from '../builtin-lists.ts';
import { resolveModeBuiltinSkillPolicy, type SkillPolicyMode } from '../mode-skill-policy.ts';
import { moveDirectoryWithLockRetry } from '../move-directory.ts';
import { skillFolderPath } from '../skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath, updateSkillMd } from '../skill-document.ts';
import type { BuiltinDefaults } from './defaults-state.ts';

interface Deps {
  /** Holds the installed copies. */
  skillsDirectory: string;
  backupDirectory: string;
  lists: Pick<BuiltinSkillLists, 'platformSpecific' | 'renamed' | 'removed'>;
  platform: NodeJS.Platform;
  /** Returns whether the installed folder is a copy of ours that the user has not edited. */
  isUnchangedCopy: (state: BuiltinDefaults, folderName: string) => Promise<boolean>;
  now: () => number;
  log: CategoryLogger;
}

/** The connector for computer use installs and removes these skills. */
const computerUseSkills = ['computer-use-guidance-windows', 'computer-use-guidance-macos'];

/**
 * Retires builtin skills of earlier releases. Every step edits the given state and runs again at the next start if
 * it could not finish.
 */
export class BuiltinMigrations {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Removes the skills of other operating systems. A folder that the user has edited goes to the backups. */
  async cleanupStalePlatformSkills(state: BuiltinDefaults): Promise<string[]> {
    const { lists, platform, isUnchangedCopy, skillsDirectory, log } = this.#deps;
    const changed: string[] = [];
    for (const [folderName, required] of Object.entries(lists.platformSpecific)) {
      if (required === platform || /\.\.|[/\\]/.test(folderName)) continue;
      try {
        const directory = skillFolderPath(skillsDirectory, folderName);
        const isOurs = await isUnchangedCopy(state, folderName);
        if (isOurs) await rm(directory, { recursive: true });
        const isGone = isOurs || (await this.#backUp(folderName, 'removed-builtins'));
        if (forget(state, folderName) || isGone) changed.push(folderName);
      } catch (error) {
        log.warn('Failed to remove a skill for another platform', {
          folderName,
          error: errorMessage(error),
        });
      }
    }
    return changed;
  }

  /** Moves the folders that have a new name away, so that the replacements are installed. */
  async migrateRenamedBuiltinSkills(state: BuiltinDefaults): Promise<string[]> {
    const migrated = (state.migratedRenamedBuiltinSkills ??= []);
    const folders = this.#deps.lists.renamed.map(({ legacyFolder }) => legacyFolder);
    return this.#retire(state, folders, migrated, 'renamed-builtins');
  }

  async removeDeprecatedBuiltinSkills(
    state: BuiltinDefaults,
    more: readonly string[] = [],
  ): Promise<string[]> {
    const migrated = (state.migratedRemovedBuiltinSkills ??= []);
    const folders = [...this.#deps.lists.removed, ...more];
    return this.#retire(state, folders, migrated, 'removed-builtins');
  }

  /** Switches "agent-browser" off once. The user may switch it on again. */
  async migrateAgentBrowserToDisabled(state: BuiltinDefaults): Promise<boolean> {
    const folderName = 'agent-browser';
    if (state.migratedSkillsToDisabled.includes(folderName)) return false;
    if (state.initializedBuiltinSkills.includes(folderName)) {
      const directory = skillFolderPath(this.#deps.skillsDirectory, folderName);
      try {
        const document = await readNamedSkillMd(skillDocumentPath(directory));
        if (document && !document.header.disabled)
          await updateSkillMd(directory, { disabled: true });
      } catch (error) {
        if (errorCode(error) !== 'ENOENT') {
          this.#deps.log.warn('Failed to disable a builtin skill', {
            folderName,
            error: errorMessage(error),
          });
          return false;
        }
      }
    }
    state.migratedSkillsToDisabled.push(folderName);
    return true;
  }

  async #retire(
    state: BuiltinDefaults,
    folderNames: readonly string[],
    migrated: string[],
    backup: string,
  ): Promise<string[]> {
    const handled: string[] = [];
    for (const folderName of folderNames.filter((name) => !migrated.includes(name))) {
      try {
        await this.#backUp(folderName, backup);
      } catch (error) {
        const fields = { folderName, error: errorMessage(error) };
        this.#deps.log.warn('Failed to retire a builtin skill', fields);
        continue;
      }
      forget(state, folderName);
      migrated.push(folderName);
      handled.push(folderName);
    }
    return handled;
  }

  /** Returns false if there is no such folder. */
  async #backUp(folderName: string, backup: string): Promise<boolean> {
    const { skillsDirectory, backupDirectory, now } = this.#deps;
    const source = skillFolderPath(skillsDirectory, folderName);
    try {
      await stat(source);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return false;
      throw error;
    }
    const directory = path.join(backupDirectory, backup);
    await mkdir(directory, { recursive: true });
    await moveDirectoryWithLockRetry(source, path.join(directory, `${folderName}-${now()}`));
    return true;
  }
}

/** Switches the builtin server "browser" off once. */
export function migrateBrowserMcpToDisabled(state: BuiltinDefaults): boolean {
  const migrated = (state.migratedMcpServersToDisabled ??= []);
  if (migrated.includes('browser')) return false;
  state.enabledBuiltinMcpServers = state.enabledBuiltinMcpServers.filter((id) => id !== 'browser');
  migrated.push('browser');
  return true;
}

/** Leaves the guidance skills to the connector that installs them. Their files stay. */
export function detachComputerUseSkillsFromBuiltinState(state: BuiltinDefaults): boolean {
  return computerUseSkills.map((name) => forget(state, name)).includes(true);
}

/** Returns whether every mode has "pptx", so that nobody needs its development version any more. */
export function canRetireDevelopmentOfflinePptx(
  folderNamesBySource: Readonly<Record<string, readonly string[]>>,
  product: {
    isIdentityMode: boolean;
    isProfileReady: boolean;
    excludedIds: readonly string[];
    runtimeModes: readonly SkillPolicyMode[];
  },
): boolean {
  const { isIdentityMode, isProfileReady, excludedIds, runtimeModes } = product;
  if (isIdentityMode || !isProfileReady || excludedIds.includes('pptx')) return false;
  if (runtimeModes.length === 0 || !folderNamesBySource.main?.includes('pptx')) return false;
  return runtimeModes.every(({ sessionNamespace }) => {
    const policy = resolveModeBuiltinSkillPolicy(
      runtimeModes,
      sessionNamespace,
      folderNamesBySource,
    );
    return !policy.excludedSkillFolderNames.includes('pptx');
  });
}

/** Returns whether the state knew the skill. */
function forget(state: BuiltinDefaults, folderName: string): boolean {
  const isKnown =
    state.initializedBuiltinSkills.includes(folderName) ||
    Object.hasOwn(state.builtinSkillVersions, folderName);
  state.initializedBuiltinSkills = state.initializedBuiltinSkills.filter(
    (name) => name !== folderName,
  );
  delete state.builtinSkillVersions[folderName];
  delete state.builtinSkillDigests[folderName];
  return isKnown;
}
