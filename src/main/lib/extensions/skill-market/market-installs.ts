import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  MarketInstallResult,
  PackageUrlRequest,
  SharedInstallResult,
} from '#shared/skills/market-records.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';
import { type InstalledSkill, validateFolderName } from '#shared/skills/skill-records.ts';
import { updateSkillMd } from '../skills/skill-document.ts';
import type { InstallOptions, InstallServiceImpl } from './install/install-service.ts';
import type { SkillInstallPreviews } from './sharing/install-previews.ts';
import type { ResolvedSkillInstall, SkillInstallResolver } from './sharing/resolved-install.ts';

interface Deps {
  installer: Pick<InstallServiceImpl, 'install' | 'clearPackageCache'>;
  resolver: SkillInstallResolver;
  previews: SkillInstallPreviews;
  listInstalled: () => Promise<InstalledSkill[]>;
  captureScope: () => LocalIdentityScope | undefined;
}

const linkSource = 'link';
const unnamedPackage = 'package';

/** Installs and updates skills at the user's request. What is installed always comes from the market's own record. */
export class SkillMarketInstalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Installs the market skill of that id. */
  async installMarket(skillId: string, industryCode?: string): Promise<MarketInstallResult> {
    const assertCommit = this.#captureIdentity();
    const context = await this.#deps.resolver.resolveMarketInstall(
      skillId,
      undefined,
      industryCode,
    );
    return this.#install(context, { assertCommit });
  }

  /** Installs what the user has seen in a preview. */
  async installPreviewed(request: {
    previewToken: string | undefined;
    webContentsId: number | undefined;
    name: string;
    version?: string;
  }): Promise<MarketInstallResult> {
    const assertCommit = this.#captureIdentity();
    const { context, targetFolderName } =
      await this.#deps.previews.consumeMarketInstallPreview(request);
    return this.#install(context, { targetFolderName, assertCommit });
  }

  /**
   * Replaces an installed market skill with its current version. The user's settings stay. Throws `SKILL_EDITED` if the
   * user has changed the skill, unless they agree to replace it. The changed version then goes to the trash.
   */
  async updateMarket(
    folderName: string,
    { replacesEdits = false } = {},
  ): Promise<MarketInstallResult> {
    const assertCommit = this.#captureIdentity();
    const installed = (await this.#deps.listInstalled()).find(
      (skill) => skill.folderName === folderName && skill.source === 'user',
    );
    if (!installed?.marketSkillId) throw new CodedError('SKILL_MARKET_NOT_FOUND');
    const context = await this.#deps.resolver.resolveMarketInstall(installed.marketSkillId);
    return this.#install(context, {
      targetFolderName: folderName,
      replace: true,
      keepsEdits: !replacesEdits,
      assertCommit,
    });
  }

  /** Installs a package from an address that the user has given. Without a name, the skill's own is used. */
  async installFromUrl(request: PackageUrlRequest): Promise<SharedInstallResult> {
    const { url, name = unnamedPackage, version = '', forceUpdate = false, iconUrl = '' } = request;
    const assertCommit = this.#captureIdentity();
    if (!validateFolderName(name)) throw new Error(`Invalid skill ID: ${name}`);
    const { installer } = this.#deps;
    // The content behind an address can change at any time.
    await installer.clearPackageCache(name);
    const skill = {
      id: name,
      name,
      description: '',
      descriptionCn: '',
      version,
      downloadUrl: url,
      iconUrl,
      tags: [],
    };
    const result = await installer.install(skill, url, {
      targetFolderName: request.name ?? ((skillName) => toFolderName(skillName) || name),
      replace: forceUpdate,
      needsApproval: true,
      assertCommit,
      prepareTarget: (staged) =>
        updateSkillMd(staged, {
          install_source: linkSource,
          install_method: 'download',
          enabled_at: Date.now(),
          skill_id: undefined,
          ...(version && { version }),
        }),
    });
    if (!result.success) throw result.error;
    const { skillId: folderName } = result;
    return { success: true, folderName, name: request.name ?? folderName, version };
  }

  async #install(
    context: ResolvedSkillInstall,
    options: InstallOptions,
  ): Promise<MarketInstallResult> {
    const { skill, downloadUrl } = context;
    const { installer } = this.#deps;
    const result = await installer.install(skill, downloadUrl, { context, ...options });
    if (!result.success) throw result.error;
    return { success: true, version: result.version };
  }

  /** Returns a function that throws once the identity has changed. */
  #captureIdentity(): () => void {
    const scope = this.#deps.captureScope();
    return () => {
      if (scope) assertLocalIdentityScope(scope);
    };
  }
}
