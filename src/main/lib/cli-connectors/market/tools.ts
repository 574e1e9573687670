import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { isLocalTool } from '#main/lib/mcp/connector-service/cli/execution-mode.ts';
import { readIdentityMcpConfigForUse } from '#main/lib/mcp/connectors/identity-projection.ts';
import { toView } from '#main/lib/mcp/markets/managed-cli/cli-descriptor.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { bundleMarks, getToolSkills } from '../service-tools/tool-skills.ts';
import type { CommandLineToolOwner } from '../tool-owner.ts';

const idPrefix = 'connectors:';

/** The connectors of the market that are command-line tools without an account. */
export const commandLineTools: CommandLineToolOwner = {
  list: () => listLocalTools().map(([name, entry]) => toCommandLineTool(name, entry)),
  listMentions: () =>
    listLocalTools().map(([id, entry]) => {
      const { name, description, commands, status } = toCommandLineTool(id, entry);
      return {
        id,
        name,
        description,
        commands: status === 'ready' ? commands : [],
        listSkillNames: () => getToolSkills().listNames(bundleMarks(id)),
      };
    }),
  async run(toolId, action) {
    const { service } = getMcpRuntime();
    const scope = requireChatIdentityScope();
    const name = toolId.slice(idPrefix.length);
    if (action === 'install') await service.reconnectServer(scope, name);
    else if (action === 'remove') await service.removeServer(scope, name);
    else if (action === 'enable' || action === 'disable') {
      await service.setServerEnabled(scope, name, action === 'enable');
    }
  },
};

function listLocalTools(): [string, StoredServerConfig][] {
  const store = getMcpRuntime().identityConnectorConfigOwner;
  const { cliConnectors = {} } = readIdentityMcpConfigForUse(store, 'custom');
  return Object.entries(cliConnectors).filter(([, entry]) => isLocalTool(entry));
}

function toCommandLineTool(name: string, entry: StoredServerConfig): CommandLineTool {
  const isChinese = getLanguage().startsWith('zh');
  const { managedCli } = getConnectorMarkets();
  const state = managedCli.getCliState(name);
  const { status = 'pending', command = name, error } = state ? toView(name, state) : {};
  const tool = {
    id: idPrefix + name,
    name: (isChinese && entry._displayName_zh) || entry._displayName || name,
    description: (isChinese && entry._displayDescription_zh) || entry._displayDescription,
    commands: [command],
    version: state?.manifest?.version,
  };
  if (entry.enabled === false) {
    return { ...tool, status: 'disabled', actions: ['enable', 'remove'] };
  }
  if (!managedCli.isPermitted(name)) {
    return { ...tool, status: 'disabled', problem: t('cliTools.notAllowed'), actions: ['remove'] };
  }
  if (status === 'ready') return { ...tool, status: 'ready', actions: ['disable', 'remove'] };
  if (status === 'failed') {
    return { ...tool, status: 'failed', problem: error, actions: ['install', 'remove'] };
  }
  const isUnsupported = status === 'unsupported-platform';
  return { ...tool, status: isUnsupported ? 'unsupported' : 'installing', actions: ['remove'] };
}
