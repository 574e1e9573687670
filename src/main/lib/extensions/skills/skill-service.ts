import { realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import {
  getDevizovevPath,
  getManagedSkillsDir,
  getPersonalSkillsDir,
} from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { BuiltinSkill, InstalledSkill, SkillDetail } from '#shared/skills/skill-records.ts';
import {
  type ActiveSkillDirectoryStore,
  activeSkillDirectoryStore,
} from './active-skill-directories.ts';
import { BuiltinSkills } from './builtin-skills.ts';
import { resolveModeBuiltinSkillPolicy } from './mode-skill-policy.ts';
import { listSkillFolderNames, skillFolderPath } from './skill-directories.ts';
import { readNamedSkillMd, skillDocumentName, updateSkillMd } from './skill-document.ts';
import { loadSkillExamples } from './skill-examples.ts';

interface Deps {
  builtins: BuiltinSkills;
  /** Of whoever the call acts for. */
  personalDirectory: () => string;
  /** Of these skills of the application, those that the current mode does not want. */
  excludedInMode: (folderNames: readonly string[]) => readonly string[];
  activeDirectories: Pick<ActiveSkillDirectoryStore, 'activate'>;
  log: CategoryLogger;
}

/** The skills of the user: what is there, what is switched on, and what agents get of it. */
export class SkillService {
  readonly #deps: Deps;
  readonly #changes = new Emitter();
  /** Agents have other skills from now on. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Where a new skill gets its folder. */
  getCreationDirectory(): string {
    return this.#deps.personalDirectory();
  }

  /** Installed skills, the user's own first, also those that are disabled. */
  async list(): Promise<InstalledSkill[]> {
    const { builtins } = this.#deps;
    await builtins.waitForBuiltinDefaults();
    const roots = new Set([this.#deps.personalDirectory(), builtins.managedDirectory]);
    const skills = await Promise.all(Array.from(roots, (root) => this.#scan(root)));
    return skills.flat();
  }

  /** All skills that come with the application, whether switched on or not. */
  async listBuiltin(): Promise<BuiltinSkill[]> {
    const { builtins } = this.#deps;
    const installed = (await this.list()).filter((skill) => skill.source === 'builtin');
    const names = await builtins.listFolderNames();
    const skills = await Promise.all(
      names.map(async (folderName): Promise<BuiltinSkill[]> => {
        const copy = installed.find((skill) => skill.folderName === folderName);
        const header = copy ?? (await readNamedSkillMd(builtins.sourceOf(folderName)))?.header;
        const enabled = copy !== undefined;
        return header ? [{ ...header, folderName, source: 'builtin', enabled }] : [];
      }),
    );
    return skills.flat();
  }

  async getSkillDetail(folderName: string, language: string): Promise<SkillDetail> {
    const { builtins } = this.#deps;
    const skill = (await this.list()).find((known) => known.folderName === folderName);
    const isBuiltin = (await builtins.listFolderNames()).includes(folderName);
    if (!skill && !isBuiltin) throw new Error(`Skill not found: ${folderName}`);
    const directory = skill?.path ?? builtins.sourceOf(folderName);
    const document = await readNamedSkillMd(directory);
    if (!document) throw new Error(`Skill not found: ${folderName}`);
    const { examples } = await loadSkillExamples(directory, language);
    return {
      ...document.header,
      folderName,
      source: skill?.source ?? 'builtin',
      markdown: document.body.trim(),
      examples,
    };
  }

  async enableBuiltin(folderName: string): Promise<void> {
    await this.#deps.builtins.enable(folderName);
    this.#changes.emit();
  }

  /** False when it was off already. */
  async disableBuiltin(folderName: string): Promise<boolean> {
    const changed = await this.#deps.builtins.disable(folderName);
    if (changed) this.#changes.emit();
    return changed;
  }

  /** Keeps an installed skill and hides it from agents, or shows it again. */
  async setSkillDisabled(folderName: string, disabled: boolean): Promise<boolean> {
    const skill = (await this.list()).find((known) => known.folderName === folderName);
    if (!skill) throw new Error(`Skill not found: ${folderName}`);
    if (skill.disabled === disabled) return false;
    await updateSkillMd(skill.path, { disabled: disabled || undefined });
    this.#changes.emit();
    return true;
  }

  async deleteUserSkill(folderName: string): Promise<void> {
    const directory = skillFolderPath(this.#deps.personalDirectory(), folderName);
    try {
      // Of a link, only the link goes.
      await rm(directory, { recursive: true });
    } catch (error) {
      if (errorCode(error) === 'ENOENT') throw new Error(`Skill not found: ${folderName}`);
      throw error;
    }
    this.#deps.log.info('Deleted user skill', { folderName });
    this.#changes.emit();
  }

  /** What agents can load. Of two skills with one name, they get the user's own. */
  async loadPlugins(): Promise<PluginSet> {
    const skills = new Map<string, { name: string; description: string; file: string }>();
    const installed = await this.list();
    const { builtins, excludedInMode } = this.#deps;
    const excluded = excludedInMode(await builtins.listFolderNames());
    for (const skill of installed) {
      const { name, description, source, folderName } = skill;
      const isUnwanted = source === 'builtin' && excluded.includes(folderName);
      if (skill.disabled || isUnwanted || skills.has(name)) continue;
      skills.set(name, { name, description, file: path.join(skill.path, skillDocumentName) });
    }
    return { plugins: [{ name: 'skills', skills: Array.from(skills.values()) }], errorCount: 0 };
  }

  /** An agent of the conversation has loaded the skill of that name, and may now read all of its files. */
  async activate(subChatId: string, name: string): Promise<void> {
    const skill = (await this.list()).find((known) => known.name === name && !known.disabled);
    if (skill) this.#deps.activeDirectories.activate(subChatId, await realpath(skill.path));
  }

  async #scan(root: string): Promise<InstalledSkill[]> {
    const { builtins, log } = this.#deps;
    const isManaged = root === builtins.managedDirectory;
    const builtinNames = isManaged ? await builtins.listFolderNames() : [];
    const folderNames = await listSkillFolderNames(root);
    const skills = await Promise.all(
      folderNames.map(async (folderName): Promise<InstalledSkill[]> => {
        if (isManaged && builtins.isExcluded(folderName)) return [];
        const directory = skillFolderPath(root, folderName);
        try {
          const document = await readNamedSkillMd(directory);
          if (!document) return [];
          const source = builtinNames.includes(folderName) ? 'builtin' : 'user';
          return [{ ...document.header, folderName, path: directory, source }];
        } catch (error) {
          log.warn('Skipping unreadable skill', { directory, error: errorMessage(error) });
          return [];
        }
      }),
    );
    return skills.flat();
  }
}

let service: SkillService | undefined;

export function getSkillService(): SkillService {
  const log = createCategoryLogger('Skills');
  service ??= new SkillService({
    builtins: new BuiltinSkills({
      sourceDirectory: path.join(applicationDirectory(), 'resources/skills'),
      managedDirectory: getManagedSkillsDir(),
      stateFile: getDevizovevPath('builtin-defaults.json'),
      excluded: getExcludedBuiltinSkillIds,
      log,
    }),
    personalDirectory: getPersonalSkillsDir,
    excludedInMode: (folderNames) => {
      const { runtimeModes, sessionNamespace } = AppProfile;
      return resolveModeBuiltinSkillPolicy(runtimeModes, sessionNamespace, folderNames)
        .excludedSkillFolderNames;
    },
    activeDirectories: activeSkillDirectoryStore,
    log,
  });
  return service;
}

function getExcludedBuiltinSkillIds(): readonly string[] {
  const { policy } = AppProfile;
  const excluded = policy.list('skills.builtinExcludedIds');
  return policy.flag('skills.removeBuiltinFindSkills') ? [...excluded, 'find-skills'] : excluded;
}
