import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketServer, SkillWarning } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { CatalogConnector, CatalogItem } from '#shared/skill-hub/static-catalog.ts';
import { getInstalledApiMarketDefinition } from '../../connector-service/cli/installed-market.ts';

export interface SkillInstallResult {
  installed: string[];
  skipped: string[];
  warnings: SkillWarning[];
}

export interface SkillUninstallResult {
  removed: string[];
  skipped: string[];
  warnings: SkillWarning[];
}

/** Installs the skills that come with connectors. The skill service implements it. */
export interface ConnectorSkillInstaller {
  installConnectorBundledSkills(request: {
    allowReplacement: boolean;
    connectorId: string;
    serverId: string;
    items: readonly CatalogItem[];
    assertCurrentScope?: () => void;
  }): Promise<SkillInstallResult>;
  /** Also removes every other skill that names the connector. */
  uninstallConnectorBundledSkills(request: {
    connectorId: string;
    serverId: string;
    items: readonly CatalogItem[];
  }): Promise<SkillUninstallResult>;
  /** Returns the text that the user sees for a failed operation. */
  formatSkillOperationError(message: string): string;
}

interface Deps {
  /** Returns undefined where connectors bring no skills, because the skills belong to identities. */
  skills: () => ConnectorSkillInstaller | undefined;
  getMarketConnectorByServerIdSync: (serverId: string) => CatalogConnector | undefined;
  log: Pick<CategoryLogger, 'warn'>;
}

interface InstallOptions {
  assertCurrent?: () => void;
  allowReplacement?: boolean;
  /** Set if the definition does not come from the static catalogue, which then has no skills for it. */
  skipConnectorLookup?: boolean;
}

const wholeBundle = 'connector-bundled-skills';

/** Installs and removes a connector's companion skills. Their failures never fail that of the connector. */
export class CompanionSkills {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async installBundledSkillsForMarketServer(
    serverId: string,
    definition: Pick<MarketServer, 'marketId'>,
    options: InstallOptions = {},
  ): Promise<SkillInstallResult> {
    const { assertCurrent, allowReplacement = true, skipConnectorLookup = false } = options;
    const skills = this.#deps.skills();
    if (!skills) return { installed: [], skipped: [], warnings: [] };
    const connector = skipConnectorLookup
      ? undefined
      : this.#deps.getMarketConnectorByServerIdSync(serverId);
    try {
      return await skills.installConnectorBundledSkills({
        allowReplacement,
        connectorId: connector?.id ?? (definition.marketId || serverId),
        serverId,
        items: listSkills(connector).filter(({ required }) => allowReplacement || required),
        assertCurrentScope: assertCurrent,
      });
    } catch (error) {
      assertCurrent?.();
      const message = errorMessage(error);
      this.#deps.log.warn('Bundled skills install failed after MCP installation', {
        serverId,
        message,
      });
      const warning = { skillId: wholeBundle, message: skills.formatSkillOperationError(message) };
      return { installed: [], skipped: [], warnings: [warning] };
    }
  }

  async uninstallBundledSkillsForMarketServer(
    serverId: string,
    entry: StoredServerConfig,
  ): Promise<SkillUninstallResult> {
    const skills = this.#deps.skills();
    if (!skills) return { removed: [], skipped: [], warnings: [] };
    const connector = getInstalledApiMarketDefinition(serverId, entry)
      ? undefined
      : this.#deps.getMarketConnectorByServerIdSync(serverId);
    try {
      return await skills.uninstallConnectorBundledSkills({
        connectorId: connector?.id ?? entry._marketId ?? serverId,
        serverId,
        items: listSkills(connector),
      });
    } catch (error) {
      const message = errorMessage(error);
      this.#deps.log.warn('Bundled skills uninstall failed after MCP uninstallation', {
        serverId,
        message,
      });
      const warning = { skillId: wholeBundle, message: skills.formatSkillOperationError(message) };
      return { removed: [], skipped: [], warnings: [warning] };
    }
  }
}

function listSkills(connector: CatalogConnector | undefined): CatalogItem[] {
  return connector?.items.filter(({ type }) => type === 'skill') ?? [];
}
