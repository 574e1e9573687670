import { realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import {
  getDevizovevPath,
  getManagedSkillsDir,
  getPersonalSkillsDir,
} from '#main/lib/data/paths/path-manager.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { BuiltinSkill, InstalledSkill, SkillDetail } from '#shared/skills/skill-records.ts';
import {
  type ActiveSkillDirectoryStore,
  activeSkillDirectoryStore,
} from './active-skill-directories.ts';
import { hasAppSkillWorkflows } from './app-skill-workflows.ts';
import { matchesBuiltinSkillEntry } from './builtin-copy.ts';
import { BuiltinSkills } from './builtin-skills.ts';
import { getBuiltinSkillsSourceDirs } from './builtin-sources.ts';
import { resolveModeBuiltinSkillPolicy, type SkillPolicyMode } from './mode-skill-policy.ts';
import { scanSkillsRoot, type SkillScanOptions } from './scan-skills-root.ts';
import { skillFolderPath } from './skill-directories.ts';
import {
  readNamedSkillMd,
  skillDocumentName,
  updateSkillMd,
  skillDocumentPath,
} from './skill-document.ts';
import { createFallbackExamples, readSkillExamples, type SkillExamples } from './skill-examples.ts';

interface Deps {
  builtins: BuiltinSkills;
  /** Returns the skills directory of the current identity. */
  personalDirectory: () => string;
  /** Returns all runtime modes and the namespace of the current one. */
  modes: () => { runtimeModes: readonly SkillPolicyMode[]; sessionNamespace: string };
  isWecomConnectorEnabled?: () => Promise<boolean>;
  /** Throws for a personal skill's document that belongs to another identity. */
  assertFileAccess?: (file: string) => void;
  activeDirectories: Pick<ActiveSkillDirectoryStore, 'activate'>;
  log: CategoryLogger;
}

/** Lists, enables and disables the user's skills, and offers them to agents. */
export class SkillService {
  readonly #deps: Deps;
  readonly #changes = new Emitter();
  /** Fires when the set of skills offered to agents changes. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Tells agents that a skill's files were written or removed outside this service. */
  announceChange(): void {
    this.#changes.emit();
  }

  /** Returns the directory in which new skills are created. */
  getUserSkillsDir(): string {
    return this.#deps.personalDirectory();
  }

  /** Returns the directory of a user's skill. Throws if the folder name is invalid. */
  getInstalledSkillDirectory(folderName: string): string {
    return skillFolderPath(this.getUserSkillsDir(), folderName);
  }

  /** Lists the installed skills, including disabled ones. Personal skills come first. */
  async list(options: SkillScanOptions = {}): Promise<InstalledSkill[]> {
    const { builtins } = this.#deps;
    await builtins.waitForBuiltinDefaults();
    const roots = new Set([this.#deps.personalDirectory(), builtins.managedDirectory]);
    const skills = await Promise.all(Array.from(roots, (root) => this.#scan(root, options)));
    return skills.flat();
  }

  /** Lists the installed skills that the user's screens show. */
  async listVisible(): Promise<InstalledSkill[]> {
    const { uiHidden } = this.#deps.builtins.lists;
    return (await this.list()).filter(
      ({ source, folderName }) => source !== 'builtin' || !uiHidden.includes(folderName),
    );
  }

  /** Lists the builtin skills that the user's screens show, enabled or not. */
  async listBuiltin(): Promise<BuiltinSkill[]> {
    const { builtins } = this.#deps;
    const installed = (await this.list()).filter((skill) => skill.source === 'builtin');
    const names = await builtins.listFolderNames();
    const skills = await Promise.all(
      names.map(async (folderName): Promise<BuiltinSkill[]> => {
        if (builtins.lists.uiHidden.includes(folderName)) return [];
        if (await this.isSkillHidden(folderName)) return [];
        const copy = installed.find((skill) => skill.folderName === folderName);
        const header = copy ?? (await builtins.getHeader(folderName));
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
    const document = await readNamedSkillMd(skillDocumentPath(directory));
    if (!document) throw new Error(`Skill not found: ${folderName}`);
    const { examples } = await this.#readExamples(folderName, directory, language);
    return {
      ...document.header,
      folderName,
      source: skill?.source ?? 'builtin',
      markdown: document.body.trim(),
      examples,
    };
  }

  /** Returns an installed skill's example prompts, or one generic example. Never rejects. */
  async loadSkillExamples(
    folderName: string,
    { language = getLanguage(), maxExamples }: { language?: string; maxExamples?: number } = {},
  ): Promise<SkillExamples & { skillName: string }> {
    try {
      const skill = (await this.list()).find((known) => known.folderName === folderName);
      const directory = skill?.path ?? this.#deps.builtins.sourceOf(folderName);
      const found = await this.#readExamples(folderName, directory, language, maxExamples);
      return { skillName: folderName, ...found };
    } catch (error) {
      this.#deps.log.warn('Failed to load skill examples', {
        folderName,
        error: errorMessage(error),
      });
      return { skillName: folderName, ...createFallbackExamples(language) };
    }
  }

  /** An unchanged copy of a builtin skill shows the shipped examples, which may be newer than its own. */
  async #readExamples(
    folderName: string,
    directory: string,
    language: string,
    maxExamples?: number,
  ): Promise<SkillExamples> {
    const { builtins } = this.#deps;
    const source = builtins.sourceOf(folderName);
    const isBuiltin = (await builtins.listFolderNames()).includes(folderName);
    if (isBuiltin && (await matchesBuiltinSkillEntry(directory, source))) {
      const shipped = await readSkillExamples(source, language, maxExamples);
      if (!shipped.isFallback) return shipped;
    }
    return readSkillExamples(directory, language, maxExamples);
  }

  async enableBuiltin(folderName: string): Promise<void> {
    await this.#deps.builtins.enable(folderName);
    this.#changes.emit();
  }

  /** Returns false if the skill was already disabled. */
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
    const directory = this.getInstalledSkillDirectory(folderName);
    try {
      // Removing a link leaves its target in place.
      await rm(directory, { recursive: true });
    } catch (error) {
      if (errorCode(error) === 'ENOENT') throw new Error(`Skill not found: ${folderName}`);
      throw error;
    }
    this.#deps.log.info('Deleted user skill', { folderName });
    this.#changes.emit();
  }

  /** Returns the skills that agents can load. A personal skill wins over a builtin of the same name. */
  async loadPlugins(): Promise<PluginSet> {
    const skills = new Map<string, { name: string; description: string; file: string }>();
    const installed = await this.list();
    const excluded = await this.#listExcludedInMode();
    for (const skill of installed) {
      const { name, description, source, folderName } = skill;
      const isUnwanted = source === 'builtin' && excluded.includes(folderName);
      if (skill.disabled || isUnwanted || skills.has(name)) continue;
      skills.set(name, { name, description, file: path.join(skill.path, skillDocumentName) });
    }
    return { plugins: [{ name: 'skills', skills: Array.from(skills.values()) }], errorCount: 0 };
  }

  /** Grants the conversation read access to the files of a skill that its agent has loaded. */
  async activate(subChatId: string, name: string): Promise<boolean> {
    const directory = await this.#resolveActiveSkillDirectory(name);
    if (directory) this.#deps.activeDirectories.activate(subChatId, directory);
    return directory !== undefined;
  }

  async #resolveActiveSkillDirectory(name: string): Promise<string | undefined> {
    const enabled = (await this.list()).filter(({ disabled }) => !disabled);
    const skill =
      enabled.find((known) => known.name === name) ??
      enabled.find(({ folderName }) => folderName === name);
    if (!skill) return undefined;
    const directory = await realpath(skill.path);
    const parent = await realpath(path.dirname(skill.path));
    // A link must not grant read access to all skills, or to a folder elsewhere in the user's files.
    return directory !== parent && isPathInside(parent, directory) ? directory : undefined;
  }

  /**
   * Returns whether a builtin skill is hidden. "nk-pages" is hidden once "nk-app" can replace it: by default when
   * that is installed, and with `inEveryMode` when no mode requires the legacy skill.
   */
  async isSkillHidden(folderName: string, inEveryMode = false): Promise<boolean> {
    const { builtins, modes } = this.#deps;
    if (builtins.lists.hidden.includes(folderName)) return true;
    if (folderName !== 'nk-pages') return false;
    if (!(await builtins.listFolderNames()).includes('nk-app')) return false;
    if ((await this.#listExcludedInMode()).includes('nk-app')) return false;
    if (!inEveryMode) return hasAppSkillWorkflows(path.join(builtins.managedDirectory, 'nk-app'));
    return !modes().runtimeModes.some((mode) =>
      mode.agentCustomization?.builtinSkills?.includes(folderName),
    );
  }

  async #listExcludedInMode(): Promise<string[]> {
    const { runtimeModes, sessionNamespace } = this.#deps.modes();
    const bySource = await this.#deps.builtins.getBuiltinSkillFolderNamesBySource();
    return resolveModeBuiltinSkillPolicy(runtimeModes, sessionNamespace, bySource)
      .excludedSkillFolderNames;
  }

  async #scan(root: string, options: SkillScanOptions): Promise<InstalledSkill[]> {
    const { builtins, isWecomConnectorEnabled, assertFileAccess, log } = this.#deps;
    const isManaged = root === builtins.managedDirectory;
    const builtinNames = isManaged ? await builtins.listFolderNames() : [];
    const scanOptions = { ...options, isWecomConnectorEnabled, assertFileAccess, log };
    const skills: InstalledSkill[] = [];
    for (const skill of await scanSkillsRoot(root, scanOptions, isManaged)) {
      const { folderName, installSource = 'builtin' } = skill;
      if (isManaged && builtins.isExcluded(folderName)) continue;
      if (isManaged && (await this.isSkillHidden(folderName))) continue;
      const isBuiltin = builtinNames.includes(folderName) && installSource === 'builtin';
      skills.push({ ...skill, source: isBuiltin ? 'builtin' : 'user' });
    }
    return skills;
  }
}

let service: SkillService | undefined;

export function getSkillService(): SkillService {
  const log = createCategoryLogger('Skills');
  const [sourceDirectory, ...profileSourceDirectories] =
    getBuiltinSkillsSourceDirs(applicationDirectory());
  service ??= new SkillService({
    builtins: new BuiltinSkills({
      sourceDirectory,
      profileSourceDirectories,
      managedDirectory: getManagedSkillsDir(),
      stateFile: getDevizovevPath('builtin-defaults.json'),
      excluded: getExcludedBuiltinSkillIds,
      log,
    }),
    personalDirectory: getPersonalSkillsDir,
    modes: () => AppProfile,
    assertFileAccess: (file) => assertIdentityFileAccess(file, 'local-artifact'),
    activeDirectories: activeSkillDirectoryStore,
    log,
  });
  return service;
}

export function getExcludedBuiltinSkillIds(): readonly string[] {
  const { policy } = AppProfile;
  const excluded = policy.list('skills.builtinExcludedIds');
  return policy.flag('skills.removeBuiltinFindSkills') ? [...excluded, 'find-skills'] : excluded;
}
