import path from 'node:path';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BuiltinSkill, InstalledSkill, SkillDetail } from '#shared/skills/skill-records.ts';
import { assertSharedExtensionPackage } from '../plugins/package/shared-package.ts';
import {
  type ActiveSkillDirectoryStore,
  resolveActiveSkillDirectory,
} from './active-skill-directories.ts';
import { hasAppSkillWorkflows } from './app-skill-workflows.ts';
import { matchesBuiltinSkillEntry } from './builtin-copy.ts';
import type { BuiltinSkills } from './builtin-skills.ts';
import { resolveModeBuiltinSkillPolicy, type SkillPolicyMode } from './mode-skill-policy.ts';
import { type ParsedSkills, scanSkillsRoot, type SkillScanOptions } from './scan-skills-root.ts';
import { removeInstalledDirectory, skillFolderPath } from './skill-directories.ts';
import { readNamedSkillMd, updateSkillMd, skillDocumentPath } from './skill-document.ts';
import { createFallbackExamples, readSkillExamples, type SkillExamples } from './skill-examples.ts';

export interface OrganizationSkills {
  /** Maps the folder names to the packages. */
  list: () => Promise<ReadonlyMap<string, string>>;
  /** Returns false if there is no such package. */
  remove: (folderName: string) => Promise<boolean>;
}

export interface InstalledSkillsDeps {
  builtins: BuiltinSkills;
  /** Returns the skills directory of the current identity. */
  personalDirectory: () => string;
  /** Returns all runtime modes and the namespace of the current one. */
  modes: () => { runtimeModes: readonly SkillPolicyMode[]; sessionNamespace: string };
  /** Throws for a personal skill's document that belongs to another identity. */
  assertFileAccess?: (file: string) => void;
  activeDirectories: Pick<ActiveSkillDirectoryStore, 'activate'>;
  /** The skills that the organisation has given to the current identity. */
  organizationSkills?: OrganizationSkills;
  /** Returns whether agents may load a skill of the organisation. */
  isLoadable?: (folderName: string) => boolean;
  /** Runs a write into a skills directory while nobody watches it. */
  withSourceWrite?: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  /** Throws for a skill that the user may not remove. */
  assertMayUninstall?: (folderName: string) => Promise<void>;
  log: CategoryLogger;
}

/** Lists, enables and disables the user's skills, and offers them to agents. */
export class InstalledSkills {
  protected readonly deps: InstalledSkillsDeps;
  readonly #changes = new Emitter();
  readonly #parsed: ParsedSkills = new Map();
  /** Fires when the set of skills offered to agents changes. */
  readonly onChanged = this.#changes.on;

  constructor(deps: InstalledSkillsDeps) {
    this.deps = deps;
  }

  get builtins(): BuiltinSkills {
    return this.deps.builtins;
  }

  /** Tells agents that a skill's files were written or removed outside this service. */
  announceChange(): void {
    this.#changes.emit();
  }

  /** Returns the directory in which new skills are created. */
  getUserSkillsDir(): string {
    return this.deps.personalDirectory();
  }

  /** Returns where the current identity creates skills. Throws if it is not the expected one. */
  getCreationDirectory(expected?: LocalIdentityScope): { directory: string } {
    if (expected) assertLocalIdentityScope(expected);
    return { directory: this.getUserSkillsDir() };
  }

  /** Returns the directory of a user's skill. Throws if the folder name is invalid. */
  getInstalledSkillDirectory(folderName: string): string {
    return skillFolderPath(this.getUserSkillsDir(), folderName);
  }

  /** Lists the installed skills, including disabled ones: personal ones, the organisation's, then builtin ones. */
  async list(options: SkillScanOptions = {}): Promise<InstalledSkill[]> {
    const { builtins, personalDirectory } = this.deps;
    await builtins.waitForBuiltinDefaults();
    const roots = new Set([personalDirectory(), builtins.managedDirectory]);
    const [personal = [], managed = []] = await Promise.all(
      Array.from(roots, (root) => this.#scan(root, options)),
    );
    // A skill that an account has taken over is also still where all accounts once shared theirs.
    const own = new Set(personal.map(({ folderName }) => folderName));
    const others = managed.filter(
      ({ source, folderName }) => source === 'builtin' || !own.has(folderName),
    );
    return [...personal, ...(await this.#listOrganizationSkills(options)), ...others];
  }

  /** Lists the builtin skills of this product, enabled or not. */
  protected async scanBuiltinSkills(): Promise<BuiltinSkill[]> {
    const { builtins } = this.deps;
    const installed = (await this.list()).filter((skill) => skill.source === 'builtin');
    const names = await builtins.listFolderNames();
    const skills = await Promise.all(
      names.map(async (folderName): Promise<BuiltinSkill[]> => {
        if (await this.isSkillHidden(folderName)) return [];
        const copy = installed.find((skill) => skill.folderName === folderName);
        const header = copy ?? (await builtins.getHeader(folderName));
        const enabled = copy !== undefined;
        return header ? [{ ...header, folderName, source: 'builtin', enabled }] : [];
      }),
    );
    return skills.flat();
  }

  /** `source` selects one of two skills in folders of the same name. */
  async getSkillDetail(
    folderName: string,
    language: string,
    source?: InstalledSkill['source'],
  ): Promise<SkillDetail> {
    const { builtins } = this.deps;
    const skill = await this.#find(folderName, source);
    const isBuiltin = source !== 'user' && (await builtins.listFolderNames()).includes(folderName);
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
      const skill = await this.#find(folderName);
      const directory = skill?.path ?? this.deps.builtins.sourceOf(folderName);
      const found = await this.#readExamples(folderName, directory, language, maxExamples);
      return { skillName: folderName, ...found };
    } catch (error) {
      this.deps.log.warn('Failed to load skill examples', {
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
    const { builtins } = this.deps;
    const source = builtins.sourceOf(folderName);
    const isBuiltin = (await builtins.listFolderNames()).includes(folderName);
    if (isBuiltin && (await matchesBuiltinSkillEntry(directory, source))) {
      const shipped = await readSkillExamples(source, language, maxExamples);
      if (!shipped.isFallback) return shipped;
    }
    return readSkillExamples(directory, language, maxExamples);
  }

  async enableBuiltin(folderName: string): Promise<void> {
    const { builtins } = this.deps;
    await this.writeSkills(builtins.managedDirectory, () => builtins.enable(folderName));
    this.#changes.emit();
  }

  /** Returns false if the skill was already disabled. */
  async disableBuiltin(folderName: string): Promise<boolean> {
    const { builtins } = this.deps;
    const disable = (): Promise<boolean> => builtins.disable(folderName);
    const changed = await this.writeSkills(builtins.managedDirectory, disable);
    if (changed) this.#changes.emit();
    return changed;
  }

  /**
   * Keeps an installed skill and hides it from agents, or shows it again. `source` selects one of two skills in folders
   * of the same name.
   */
  async setSkillDisabled(
    folderName: string,
    disabled: boolean,
    source?: InstalledSkill['source'],
  ): Promise<boolean> {
    const skill = await this.#find(folderName, source);
    if (!skill) throw new Error(`Skill not found: ${folderName}`);
    if (skill.disabled === disabled) return false;
    await updateSkillMd(skill.path, { disabled: disabled || undefined });
    this.#changes.emit();
    return true;
  }

  /** Removes a skill of the user, or of the organisation. */
  async deleteUserSkill(folderName: string): Promise<void> {
    const scope = getChatIdentityScope();
    const directory = this.getInstalledSkillDirectory(folderName);
    await this.deps.assertMayUninstall?.(folderName);
    await assertSharedExtensionPackage(directory, 'skills');
    if (scope) assertLocalIdentityScope(scope);
    try {
      await this.writeSkills(path.dirname(directory), () => removeInstalledDirectory(directory));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      const isRemoved =
        (await this.deps.organizationSkills?.remove(folderName)) ||
        (await this.#removeSharedSkill(folderName));
      if (!isRemoved) throw new Error(`Skill not found: ${folderName}`);
    }
    this.deps.log.info('Deleted user skill', { folderName });
    this.#changes.emit();
  }

  /** Lists the skills that agents can load. A personal skill wins over a builtin of the same name. */
  async listLoadable(): Promise<InstalledSkill[]> {
    const skills = new Map<string, InstalledSkill>();
    const installed = await this.list();
    const excluded = await this.listExcludedInMode();
    for (const skill of installed) {
      const { name, source, folderName } = skill;
      const isUnwanted = source === 'builtin' && excluded.includes(folderName);
      if (!skill.disabled && !isUnwanted && !skills.has(name)) skills.set(name, skill);
    }
    return Array.from(skills.values());
  }

  async loadPlugins(): Promise<PluginSet> {
    const skills = (await this.listLoadable()).map(({ name, description, path: directory }) => ({
      name,
      description,
      file: skillDocumentPath(directory),
    }));
    return { plugins: [{ name: 'skills', skills }], errorCount: 0 };
  }

  /** Grants the conversation read access to the files of a skill that its agent has loaded. */
  async activate(subChatId: string, name: string): Promise<boolean> {
    const directory = await resolveActiveSkillDirectory(await this.list(), name);
    if (directory) this.deps.activeDirectories.activate(subChatId, directory);
    return directory !== undefined;
  }

  /**
   * Returns whether a builtin skill is hidden. "nk-pages" is hidden once "nk-app" can replace it: by default when
   * that is installed, and with `inEveryMode` when no mode requires the legacy skill.
   */
  async isSkillHidden(folderName: string, inEveryMode = false): Promise<boolean> {
    const { builtins, modes } = this.deps;
    if (builtins.lists.hidden.includes(folderName)) return true;
    if (folderName !== 'nk-pages') return false;
    if (!(await builtins.listFolderNames()).includes('nk-app')) return false;
    if ((await this.listExcludedInMode()).includes('nk-app')) return false;
    if (!inEveryMode) return hasAppSkillWorkflows(path.join(builtins.managedDirectory, 'nk-app'));
    return !modes().runtimeModes.some((mode) =>
      mode.agentCustomization?.builtinSkills?.includes(folderName),
    );
  }

  /** Returns the builtin skills that the mode excludes. The default is the current mode. */
  protected async listExcludedInMode(namespace?: string): Promise<string[]> {
    const { runtimeModes, sessionNamespace } = this.deps.modes();
    const bySource = await this.deps.builtins.getBuiltinSkillFolderNamesBySource();
    return resolveModeBuiltinSkillPolicy(runtimeModes, namespace ?? sessionNamespace, bySource)
      .excludedSkillFolderNames;
  }

  protected writeSkills<Result>(root: string, write: () => Promise<Result>): Promise<Result> {
    return this.deps.withSourceWrite?.(root, write) ?? write();
  }

  /** Removes a skill that earlier releases, or the user by hand, put beside the builtin ones. */
  async #removeSharedSkill(folderName: string): Promise<boolean> {
    const { builtins } = this.deps;
    const skill = await this.#find(folderName, 'user');
    if (skill?.path !== skillFolderPath(builtins.managedDirectory, folderName)) return false;
    await this.writeSkills(builtins.managedDirectory, () => builtins.removeCopy(folderName));
    return true;
  }

  async #find(
    folderName: string,
    source?: InstalledSkill['source'],
  ): Promise<InstalledSkill | undefined> {
    return (await this.list()).find(
      (skill) => skill.folderName === folderName && (!source || skill.source === source),
    );
  }

  async #listOrganizationSkills(options: SkillScanOptions): Promise<InstalledSkill[]> {
    const { organizationSkills, isLoadable, log } = this.deps;
    const packages = await organizationSkills?.list();
    const [first] = packages?.values() ?? [];
    if (!packages || first === undefined) return [];
    const scanOptions = { ...options, parsed: this.#parsed, log };
    return (await scanSkillsRoot(path.dirname(first), scanOptions))
      .filter(({ folderName }) => packages.has(folderName) && (isLoadable?.(folderName) ?? true))
      .map((skill) => ({ ...skill, source: 'user' }));
  }

  async #scan(root: string, options: SkillScanOptions): Promise<InstalledSkill[]> {
    const { builtins, assertFileAccess, log } = this.deps;
    const isManaged = root === builtins.managedDirectory;
    const builtinNames = isManaged ? await builtins.listFolderNames() : [];
    const parsed = this.#parsed;
    const scanOptions = { ...options, parsed, assertFileAccess, log };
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
