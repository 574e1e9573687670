import type {
  ApprovedPackageInstaller,
  ClientApprovals,
} from '#main/lib/permissions/hooks/client-approvals.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import { assertSharedExtensionPackage } from '../plugins/package/shared-package.ts';
import { type BuiltinSkillLists, builtinSkillLists } from './builtin-lists.ts';
import { BuiltinSourceCatalog, type BuiltinSourceDeps } from './builtin-source-catalog.ts';
import { BuiltinProvisioner, type ProvisionerDeps } from './defaults/builtin-provisioner.ts';
import type { BuiltinDefaults } from './defaults/defaults-state.ts';
import type { FindSkillsMode } from './defaults/find-skills-removal.ts';
import {
  installDirectory,
  removeInstalledDirectory,
  replaceDirectory,
  skillFolderPath,
} from './skill-directories.ts';
import { updateSkillMd } from './skill-document.ts';

interface Deps extends Omit<BuiltinSourceDeps, 'lists' | 'platform'>, ProvisionerDeps {
  getFindSkillsMode?: () => FindSkillsMode;
  /** Lets the organisation's hooks approve a skill that the user installs again. */
  approvals?: Pick<ClientApprovals, 'approvePackageDirectory'>;
  lists?: BuiltinSkillLists;
  platform?: NodeJS.Platform;
  log: CategoryLogger;
}

/** Manages the skills that ship with the application. A skill is enabled while the user has a copy of it. */
export class BuiltinSkills {
  readonly #deps: Deps;
  readonly #sources: BuiltinSourceCatalog;
  readonly #provisioner: BuiltinProvisioner;

  constructor(deps: Deps) {
    const { sourceDirectory, profileSourceDirectories = [], platform = process.platform } = deps;
    this.#deps = deps;
    const { lists } = this;
    this.#sources = new BuiltinSourceCatalog({ ...deps, lists, platform });
    this.#provisioner = new BuiltinProvisioner({
      ...deps,
      sources: this.#sources,
      sourceDirectories: [sourceDirectory, ...profileSourceDirectories],
      lists,
      platform,
    });
  }

  get managedDirectory(): string {
    return this.#deps.managedDirectory;
  }

  get lists(): BuiltinSkillLists {
    return this.#deps.lists ?? builtinSkillLists;
  }

  readonly initBuiltinSkillsCache = (): Promise<void> => this.#sources.initBuiltinSkillsCache();

  listFolderNames(): Promise<string[]> {
    return this.#sources.listFolderNames();
  }

  getBuiltinSkillFolderNamesBySource(): Promise<Record<string, string[]>> {
    return this.#sources.getBuiltinSkillFolderNamesBySource();
  }

  getHeader(folderName: string): Promise<SkillHeader | undefined> {
    return this.#sources.getHeader(folderName);
  }

  isExcluded(folderName: string): boolean {
    return this.#sources.isExcluded(folderName);
  }

  sourceOf(folderName: string): string {
    return this.#sources.sourceOf(folderName);
  }

  readDefaultsStateSync(): BuiltinDefaults {
    return this.#provisioner.readDefaultsStateSync();
  }

  /** Brings the installed defaults up to date. Never rejects; resolves to false if a step failed. */
  initializeBuiltinDefaults(getMode: () => FindSkillsMode): Promise<boolean> {
    return this.#provisioner.initializeBuiltinDefaults(getMode);
  }

  /** Waits for the run in progress. Starts the first one if nobody has. */
  async waitForBuiltinDefaults(): Promise<void> {
    const { getFindSkillsMode = () => 'keep' } = this.#deps;
    await (this.#provisioner.latestRun ?? this.initializeBuiltinDefaults(getFindSkillsMode));
  }

  async enable(folderName: string): Promise<void> {
    await this.#assertBuiltin(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    if (await pathExists(copy)) await updateSkillMd(copy, { disabled: undefined });
    else await this.#install(folderName);
  }

  /** Replaces the user's copy with the shipped skill. An edited copy goes to the backups. */
  async update(folderName: string): Promise<void> {
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    await this.#assertBuiltin(folderName);
    const source = this.sourceOf(folderName);
    const { approvals } = this.#deps;
    await assertSharedExtensionPackage(copy, 'skills');
    const write = await approvals?.approvePackageDirectory('SkillAdded', source, 'manual_config');
    await this.#provisioner.backUpEdits(folderName);
    await this.#install(folderName, write);
    this.#deps.log.info(`Updated builtin skill: ${folderName}`);
  }

  /** Removes the user's copy. An edited one goes to the backups. Returns false if the skill was already disabled. */
  async disable(folderName: string): Promise<boolean> {
    await this.#assertBuiltin(folderName);
    if (!(await pathExists(skillFolderPath(this.#deps.managedDirectory, folderName)))) return false;
    await this.removeCopy(folderName);
    this.#deps.log.info(`Disabled builtin skill: ${folderName}`);
    return true;
  }

  /** Removes a folder beside the installed copies, or one of them. What the user has written goes to the backups. */
  async removeCopy(folderName: string): Promise<void> {
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    await assertSharedExtensionPackage(copy, 'skills');
    await this.#provisioner.backUpEdits(folderName);
    await removeInstalledDirectory(copy);
  }

  async #assertBuiltin(folderName: string): Promise<void> {
    await this.waitForBuiltinDefaults();
    const names = await this.listFolderNames();
    if (!names.includes(folderName)) throw new Error(`Builtin skill not found: ${folderName}`);
  }

  async #install(folderName: string, write?: ApprovedPackageInstaller): Promise<void> {
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    if (write) await installDirectory(copy, write);
    else await replaceDirectory(this.sourceOf(folderName), copy);
    await this.#provisioner.noteInstalled(folderName);
  }
}
