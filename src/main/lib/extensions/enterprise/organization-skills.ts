import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CliToolMap } from '../organization/marketplace-settings.ts';
import { organizationApiClient } from '../organization/organization-api-client.ts';
import type { MarketplaceConfig, SkillServices } from '../skills/market/skill-extensions.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import { getEnterpriseConnectorHost } from './connector-host.ts';
import { loadingGate } from '../organization/loading-gate.ts';
import { getDeveloperCli } from './developer-cli/developer-cli.ts';
import { getEnterpriseServices } from './enterprise.ts';

type Contribution = Pick<
  SkillServices,
  'organization' | 'developerCli' | 'isLoadable' | 'assertMayUninstall'
>;

/** Returns what an organisation contributes to the skill service. */
export function createOrganizationSkillServices(): Contribution {
  return {
    isLoadable: (folderName) => loadingGate.isLoadable('skill', folderName),
    async assertMayUninstall(folderName) {
      const skills = await getSkillService().list();
      const skill = skills.find((known) => known.folderName === folderName);
      // The user may have a skill of their own in a folder of the same name, which is removed first.
      if (skill?.installSource === 'enterprise-market') {
        getEnterpriseServices().assertReplaceable('skills', folderName);
      }
    },
    organization: {
      async fetchMarketplaceConfig() {
        const id = getEnterpriseServices().organizationId();
        return id ? { ...(await organizationApiClient.getMarketplaceConfig(id)) } : {};
      },
      storeMarketplaceConfig(config) {
        const { configuration, organizationId } = getEnterpriseServices();
        const id = organizationId();
        if (id) configuration.saveMarketplaceConfigCache(id, config);
      },
      loadMarketplaceConfig() {
        const { configuration, organizationId } = getEnterpriseServices();
        const id = organizationId();
        const config = id ? configuration.loadMarketplaceConfigCache(id) : null;
        return config && { ...config };
      },
      findSkillIconUrl: async (id) =>
        (await getEnterpriseServices().marketplace.findItem('skills', id))?.iconUrl,
      syncConnectors: async (config) => getEnterpriseConnectorHost()?.syncConnectors(config),
    },
    developerCli: {
      async getReadiness() {
        const { xepo, provisioning } = getDeveloperCli();
        const installing = provisioning.isInstalling('xepo');
        return { installed: !installing && (await xepo.isXepoInstalled()), installing };
      },
      canInstall: (config) => getDeveloperCli().provisioning.canInstall(toolsOf(config), 'xepo'),
      install: (config) => getDeveloperCli().provisioning.install(toolsOf(config), 'xepo'),
      async ensureSignOnCli(config) {
        const { provisioning } = getDeveloperCli();
        const tools = toolsOf(config);
        const isMissing = !(await provisioning.isInstalled('zrv'));
        if (isMissing && provisioning.canInstall(tools, 'zrv')) {
          await provisioning.install(tools, 'zrv');
        }
      },
      installSkill: ({ skillName, version }) =>
        changeSkills(() => getDeveloperCli().xepo.xepoSkillInstall(skillName, version)),
      uninstallSkill: (skillName) =>
        changeSkills(() => getDeveloperCli().xepo.xepoSkillUninstall(skillName)),
    },
  };
}

async function changeSkills<Result>(change: () => Promise<Result>): Promise<Result> {
  if (getDeveloperCli().provisioning.isInstalling('xepo')) {
    throw new CodedError('XEPO_CLI_INSTALLING');
  }
  const result = await change();
  getSkillService().announceChange();
  return result;
}

function toolsOf({ enterprise }: MarketplaceConfig): CliToolMap {
  return isRecord(enterprise?.cli) ? (enterprise.cli as CliToolMap) : {};
}
