import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  CliReadiness,
  MarketSkillDetail,
  SharedInstallResult,
  SkillConflict,
  SkillConflictRequest,
} from '#shared/skills/market-records.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import type {
  MarketContext,
  MarketplaceConfig,
  MarketSkill,
  SkillExtensions,
} from './skill-extensions.ts';

interface Deps {
  extensions: SkillExtensions;
  listInstalled: () => Promise<InstalledSkill[]>;
  log: CategoryLogger;
}

interface IconRequest {
  skillId: string;
  iconUrl?: string;
  industryCode?: string;
}

/** Answers questions about skills that come from a market, a share or the organisation. */
export class MarketSkills {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getMarketSkillDetail(skillId: string, industryCode?: string): Promise<MarketSkillDetail> {
    const { extensions, log } = this.#deps;
    try {
      const context = this.#captureContext(industryCode);
      const skill = await extensions.require('market').getSkill(skillId, industryCode);
      context?.assertCurrent();
      const markdown = await extensions.require('installer').readPackageBody(skill);
      context?.assertCurrent();
      return toDetail(skill, markdown);
    } catch (error) {
      log.error(`Failed to get market skill detail: ${skillId}`, { error: errorMessage(error) });
      const message = `Failed to get skill detail: ${errorMessage(error)}`;
      // The code selects the text that the user reads.
      if (error instanceof CodedError) throw new CodedError(error.code, { message, cause: error });
      throw new Error(message, { cause: error });
    }
  }

  /** Returns the local address of a skill's icon, or null if it has none or the industry has changed meanwhile. */
  async getSkillIconCached(request: IconRequest): Promise<{ localPath: string | null }> {
    const { skillId, iconUrl, industryCode } = request;
    const icons = this.#deps.extensions.require('icons');
    if (iconUrl) return { localPath: await icons.cache(skillId, iconUrl) };
    const cached = await icons.findCached(skillId);
    if (cached) return { localPath: cached };
    const context = this.#captureContext(industryCode);
    const isCurrent = (): boolean => context?.isCurrent() ?? true;
    for (const find of this.#iconSources(request)) {
      if (!isCurrent()) break;
      const found = await find();
      if (!isCurrent()) break;
      if (found) return { localPath: await icons.cache(skillId, found) };
    }
    return { localPath: null };
  }

  /** Returns the icon address of an installed skill of the organisation, if there is one. */
  async resolveEnterpriseSkillIconUrl(skillId: string): Promise<string | undefined> {
    const { listInstalled, extensions, log } = this.#deps;
    try {
      const skill = (await listInstalled()).find(
        ({ marketSkillId, folderName }) => marketSkillId === skillId || folderName === skillId,
      );
      if (skill?.installSource !== 'enterprise-market') return undefined;
      const id = skill.marketSkillId ?? skillId;
      const url = await extensions.require('organization').findSkillIconUrl(id);
      return url?.trim() || undefined;
    } catch (error) {
      const fields = { skillId, error: errorMessage(error) };
      log.warn('Failed to resolve enterprise skill icon url', fields);
      return undefined;
    }
  }

  async installSharedSkill(
    shareId: string,
    options: { conflictResolution?: string; previewToken?: string; windowId?: number },
  ): Promise<SharedInstallResult> {
    const { extensions, log } = this.#deps;
    const { conflictResolution } = options;
    log.info('Installing shared skill', { shareId, conflictResolution });
    const result = await extensions.require('sharing').installSharedSkill(shareId, options);
    log.info('Shared skill installed', { shareId, success: result.success });
    return result;
  }

  async checkSkillConflict(
    { folderName, enterpriseInstallToken, ...source }: SkillConflictRequest,
    windowId: number | undefined,
  ): Promise<SkillConflict> {
    const sharing = this.#deps.extensions.require('sharing');
    const conflict = await sharing.checkConflict(folderName, source);
    const { shareId } = source;
    if (enterpriseInstallToken && shareId && windowId !== undefined) {
      const { type } = conflict;
      sharing.recordGrantConflict?.({
        shareId,
        installToken: enterpriseInstallToken,
        windowId,
        type,
      });
    }
    return conflict;
  }

  /** Returns the organisation's configuration, or the last known one while the service cannot be reached. */
  async resolveMarketplaceConfig(): Promise<MarketplaceConfig | null> {
    const { extensions, log } = this.#deps;
    const organization = extensions.require('organization');
    try {
      const config = await organization.fetchMarketplaceConfig();
      organization.storeMarketplaceConfig(config);
      return config;
    } catch (error) {
      const fields = { error: errorMessage(error) };
      log.warn('resolveMarketplaceConfig: API failed, trying SQLite cache', fields);
      const cached = organization.loadMarketplaceConfig();
      if (cached) {
        log.info('resolveMarketplaceConfig: using cached marketplace config from SQLite');
      }
      return cached;
    }
  }

  async ensureMarketCliReady(): Promise<CliReadiness> {
    const config = await this.resolveMarketplaceConfig();
    if (config?.enterprise?.enabled) {
      const { ensureSignOnCli } = this.#deps.extensions.require('developerCli');
      const failure = 'Background ZRV CLI check failed in ensureMarketCliReady';
      this.#inBackground(failure, () => ensureSignOnCli(config));
    }
    return this.ensureXepoWithConfig(config);
  }

  /** Starts what the configuration asks for in the background, and says how far the tools are. */
  async ensureXepoWithConfig(config: MarketplaceConfig | null): Promise<CliReadiness> {
    const { extensions } = this.#deps;
    const cli = extensions.require('developerCli');
    const readiness = await cli.getReadiness();
    if (!config) return readiness;
    this.#inBackground('Background enterprise MCP sync failed in ensureXepoReady', () =>
      extensions.require('organization').syncConnectors(config),
    );
    const isMissing = !readiness.installed && !readiness.installing;
    if (!isMissing || !config.enterprise?.enabled || !cli.canInstall(config)) return readiness;
    this.#inBackground('Background xepo installation failed', () => cli.install(config));
    return { installed: false, installing: true };
  }

  #iconSources({ skillId, industryCode }: IconRequest): (() => Promise<string | undefined>)[] {
    const market = this.#deps.extensions.find('market');
    const findInDetail = async (): Promise<string | undefined> => {
      const skill = await market?.getSkill(skillId, industryCode).catch(() => undefined);
      const isRequested = !industryCode || skill?.marketSkillId === skillId;
      return isRequested ? skill?.iconUrl : undefined;
    };
    return [
      async () => market?.findIconUrl(skillId, industryCode).catch(() => undefined),
      findInDetail,
      async () => (industryCode ? undefined : this.resolveEnterpriseSkillIconUrl(skillId)),
    ];
  }

  #captureContext(industryCode: string | undefined): MarketContext | undefined {
    if (!industryCode) return undefined;
    return this.#deps.extensions.require('captureMarketContext')(industryCode);
  }

  #inBackground(failure: string, work: () => Promise<void>): void {
    Promise.resolve()
      .then(work)
      .catch((error: unknown) => {
        this.#deps.log.warn(failure, { error: errorMessage(error) });
      });
  }
}

function toDetail(skill: MarketSkill, markdown: string): MarketSkillDetail {
  const { legacySkillId, name, description, descriptionCn, tags = [], visibleIndustries } = skill;
  return {
    legacySkillId,
    name,
    description,
    descriptionZh: descriptionCn,
    markdown: markdown.trim(),
    tags,
    visibleIndustries,
  };
}
