import path from 'node:path';
import { getChatIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { getRuntimeReleaseVersion } from '#main/lib/config/release.ts';
import {
  getDevizovevPath,
  getManagedSkillsDir,
  getPersonalSkillsDir,
} from '#main/lib/data/paths/path-manager.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getClientApprovals } from '#main/lib/permissions/hooks/hooks.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { Shell } from '#platform/shell/api.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { DisplayedSkill } from '#shared/skills/market-records.ts';
import type { BuiltinSkill, InstalledSkill } from '#shared/skills/skill-records.ts';
import {
  BuiltinCommands,
  commandsEnabledByDefault,
  getBuiltinCommandsPath,
  getUserCommandsDir,
} from '../commands/builtin-commands.ts';
import { getIdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import { withPluginRuntimeSourceWrite } from '../plugin-runtime/source-watchers/active-watchers.ts';
import { activeSkillDirectoryStore } from '../skills/active-skill-directories.ts';
import { BuiltinSkills } from '../skills/builtin-skills.ts';
import { getBuiltinSkillsSourceDirs } from '../skills/builtin-sources.ts';
import { canRetireDevelopmentOfflinePptx } from '../skills/defaults/builtin-migrations.ts';
import type { FindSkillsMode } from '../skills/defaults/find-skills-removal.ts';
import {
  InstalledSkills,
  type InstalledSkillsDeps,
  type OrganizationSkills,
} from '../skills/installed-skills.ts';
import { MarketSkills } from '../skills/market/market-skills.ts';
import { SkillExtensions } from '../skills/market/skill-extensions.ts';
import type { MoveToTrash } from '../skills/replaced-versions.ts';
import { injectMetadataToSkillMd, skillDocumentName } from '../skills/skill-document.ts';

interface Deps extends InstalledSkillsDeps {
  extensions: SkillExtensions;
  /** Returns whether the product offers the organisation's skills for generating media. */
  hasEnterpriseMedia: () => boolean;
  shell: () => Pick<Shell, 'dialogs' | 'windows'>;
}

type SkillFileKind = 'zip' | 'skill-md' | 'both';

/** Answers everything that pages, tools and other services ask about skills. */
export class SkillService extends InstalledSkills {
  readonly extensions: SkillExtensions;
  readonly market: MarketSkills;
  readonly injectMetadataToSkillMd = injectMetadataToSkillMd;
  readonly #deps: Deps;

  constructor(deps: Deps) {
    super(deps);
    this.#deps = deps;
    this.extensions = deps.extensions;
    this.market = new MarketSkills({ ...deps, listInstalled: () => this.list() });
  }

  /** Lists the installed skills that the user's screens show. */
  async listVisible(): Promise<InstalledSkill[]> {
    const skills = await this.#filterByOrganization(this.#withoutUiHidden(await this.list()));
    return (await this.extensions.find('filterInstalledByIndustry')?.(skills)) ?? skills;
  }

  /** Lists the user's own skills: those that neither ship with the application nor come from the organisation. */
  async listOrdinary(): Promise<InstalledSkill[]> {
    const skills = await this.listVisible();
    return skills.filter(
      ({ source, installSource }) => source === 'user' && installSource !== 'enterprise-market',
    );
  }

  async listEnabled(): Promise<InstalledSkill[]> {
    return (await this.listVisible()).filter(({ disabled }) => !disabled);
  }

  /** Lists the builtin skills that the user's screens show, enabled or not. */
  async listBuiltin(): Promise<BuiltinSkill[]> {
    const { log } = this.#deps;
    const skills = await this.#filterByOrganization(
      this.#withoutUiHidden(await this.scanBuiltinSkills()),
    );
    const first = skills[0]?.folderName;
    log.debug('skills.listBuiltin returned array result', { count: skills.length, first });
    return this.#filterBuiltinByIndustry(skills);
  }

  /** Returns the skills that an agent of the mode may switch on and off for the user. */
  async getAgentManageableSkills(
    appModeId: string,
  ): Promise<{ userSkills: InstalledSkill[]; builtinSkills: BuiltinSkill[] }> {
    const mode = this.#deps.modes().runtimeModes.find(({ id }) => id === appModeId);
    if (!mode) throw new Error('Caller session app mode unavailable');
    const [installed, builtin, excluded] = await Promise.all([
      this.list(),
      this.scanBuiltinSkills(),
      this.listExcludedInMode(mode.sessionNamespace),
    ]);
    const select = <Skill extends BuiltinSkill | InstalledSkill>(skills: readonly Skill[]) =>
      this.#filterByOrganization(
        this.#withoutUiHidden(skills).filter(
          (skill) =>
            skill.source === 'user' ||
            (!excluded.includes(skill.folderName) && this.#isAvailable(skill)),
        ),
      );
    return { userSkills: await select(installed), builtinSkills: await select(builtin) };
  }

  /** Returns installed and available skills as one list, sorted by name. */
  async getAllSkillsForDisplay(language = getLanguage()): Promise<DisplayedSkill[]> {
    const [installed, builtin] = await Promise.all([this.listVisible(), this.listBuiltin()]);
    const builtinNames = new Set(builtin.map(({ folderName }) => folderName));
    const toRecord = (
      { name, description, descriptionZh }: BuiltinSkill | InstalledSkill,
      rest: Pick<DisplayedSkill, 'status' | 'source'>,
    ): DisplayedSkill => {
      const isChinese = language.startsWith('zh');
      return { name, description: (isChinese && descriptionZh) || description, ...rest };
    };
    return [
      ...installed.map((skill) =>
        toRecord(skill, {
          status: skill.disabled ? 'disabled' : 'enabled',
          source: builtinNames.has(skill.folderName) ? 'builtin' : 'user',
        }),
      ),
      ...builtin
        .filter(({ enabled }) => !enabled)
        .map((skill) => toRecord(skill, { status: 'not_enabled', source: 'builtin' })),
    ].toSorted((a, b) => a.name.localeCompare(b.name));
  }

  async isBuiltinSkillEnabled(folderName: string): Promise<boolean> {
    const skills = await this.list();
    return skills.some((skill) => skill.source === 'builtin' && skill.folderName === folderName);
  }

  /** Replaces the user's copy of a builtin skill with the shipped one. */
  async updateBuiltin(folderName: string): Promise<void> {
    const { builtins } = this.#deps;
    if (builtins.isExcluded(folderName)) throw new Error(t('skills.builtinUnsupported'));
    requireDataOwner();
    await this.writeSkills(builtins.managedDirectory, () => builtins.update(folderName));
    this.announceChange();
  }

  /** Lets the user choose a skill to import. The path is empty if they cancel. */
  async selectSkillZip(
    kind: SkillFileKind = 'zip',
  ): Promise<{ filePath: string; fileType: 'skill-md' | 'zip' }> {
    const { dialogs, windows } = this.#deps.shell();
    const extensions = { zip: ['zip'], 'skill-md': ['md'], both: ['zip', 'md'] }[kind];
    const [filePath = ''] = await dialogs.open(windows.focused() ?? null, {
      kind: 'file',
      filters: [{ name: t('skills.files'), extensions }],
    });
    const isDocument = path.basename(filePath) === skillDocumentName;
    return { filePath, fileType: isDocument ? 'skill-md' : 'zip' };
  }

  #withoutUiHidden<Skill extends BuiltinSkill | InstalledSkill>(skills: readonly Skill[]): Skill[] {
    const { uiHidden } = this.#deps.builtins.lists;
    return skills.filter(
      ({ source, folderName }) => source !== 'builtin' || !uiHidden.includes(folderName),
    );
  }

  #isAvailable({ folderName }: BuiltinSkill | InstalledSkill): boolean {
    const { builtins, hasEnterpriseMedia } = this.#deps;
    const { standard, enterprise } = builtins.lists.mediaGeneration;
    const unavailable = hasEnterpriseMedia() ? standard : enterprise;
    return !builtins.isExcluded(folderName) && !unavailable.includes(folderName);
  }

  async #filterByOrganization<Skill extends BuiltinSkill | InstalledSkill>(
    skills: Skill[],
  ): Promise<Skill[]> {
    return (await this.extensions.find('filterByOrganization')?.(skills)) ?? skills;
  }

  async #filterBuiltinByIndustry(skills: BuiltinSkill[]): Promise<BuiltinSkill[]> {
    return (await this.extensions.find('filterBuiltinByIndustry')?.(skills)) ?? skills;
  }
}

let service: SkillService | undefined;

export function getSkillService(): SkillService {
  service ??= createSkillService();
  return service;
}

function createSkillService(): SkillService {
  const log = createCategoryLogger('Skills');
  const extensions = new SkillExtensions();
  return new SkillService({
    builtins: createBuiltinSkills(),
    personalDirectory: getPersonalSkillsDir,
    modes: () => AppProfile,
    assertFileAccess: (file) => assertIdentityFileAccess(file, 'local-artifact'),
    activeDirectories: activeSkillDirectoryStore,
    organizationSkills,
    withSourceWrite: withPluginRuntimeSourceWrite,
    isLoadable: (folderName) => extensions.find('isLoadable')?.(folderName) ?? true,
    assertMayUninstall: async (folderName) => extensions.find('assertMayUninstall')?.(folderName),
    extensions,
    hasEnterpriseMedia: () =>
      AppProfile.isReady && AppProfile.policy.flag('skills.showEnterpriseMediaGenerationSkill'),
    shell: getShell,
    log,
  });
}

function createBuiltinSkills(): BuiltinSkills {
  const log = createCategoryLogger('Skills');
  const [sourceDirectory, ...profileSourceDirectories] =
    getBuiltinSkillsSourceDirs(applicationDirectory());
  return new BuiltinSkills({
    sourceDirectory,
    profileSourceDirectories,
    managedDirectory: getManagedSkillsDir(),
    stateFile: getDevizovevPath('builtin-defaults.json'),
    backupDirectory: getDevizovevPath('skill-backups'),
    findSkillsStateFile: getDevizovevPath('builtin-find-skills.json'),
    snapshot: {
      file: getDevizovevPath('builtin-skill-snapshot.json'),
      appVersion: getRuntimeReleaseVersion(),
    },
    getFindSkillsMode: getBuiltinFindSkillsMode,
    canRetireOfflinePptx: (folderNames) =>
      canRetireDevelopmentOfflinePptx(folderNames, {
        isIdentityMode: IS_LOCAL_IDENTITY_PHASE1A,
        isProfileReady: AppProfile.isReady,
        excludedIds: getExcludedBuiltinSkillIds(),
        runtimeModes: AppProfile.runtimeModes,
      }),
    commands: new BuiltinCommands({
      builtinDirectory: getBuiltinCommandsPath(),
      userDirectory: getUserCommandsDir,
      enabledByDefault: commandsEnabledByDefault,
      log,
    }),
    approvals: getClientApprovals(),
    excluded: getExcludedBuiltinSkillIds,
    log,
  });
}

/** The packages in the store of the identity that the caller works for. */
const organizationSkills: OrganizationSkills = {
  async list() {
    const scope = getChatIdentityScope();
    if (!scope) return new Map();
    const store = getIdentityExtensionStore();
    const names = await store.listFolderNames(scope, 'skills');
    return new Map(names.map((name) => [name, store.packagePath(scope, 'skills', name)]));
  },
  async remove(folderName) {
    const scope = getChatIdentityScope();
    return scope ? getIdentityExtensionStore().remove(scope, 'skills', folderName) : false;
  },
};

/** Returns whether "find-skills" belongs to the product. An organisation may have it removed. */
export function getBuiltinFindSkillsMode(): FindSkillsMode {
  return AppProfile.policy.flag('skills.removeBuiltinFindSkills') ? 'remove' : 'keep';
}

export function getExcludedBuiltinSkillIds(): readonly string[] {
  const excluded = AppProfile.policy.list('skills.builtinExcludedIds');
  return getBuiltinFindSkillsMode() === 'remove' ? [...excluded, 'find-skills'] : excluded;
}

/** Moves a folder to the system's trash, which is part of a higher layer. */
export const moveToUserTrash: MoveToTrash = (directory, name) =>
  getSkillService().extensions.require('moveToTrash')(directory, name);
