import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import {
  CLI_CONNECTOR_BASH_TOOL_NAME,
  CLI_CONNECTOR_SHIM_ROUTE,
  CLI_CONNECTOR_SPOOL_DIR_NAME,
} from '#main/lib/host-tools/registry/relay-protocol.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { NpmPackages } from '../packages/npm-packages.ts';
import { packageInstallation } from '../packages/tools.ts';
import { closeServerLeases, openServerLease } from '../proxy/server-leases.ts';
import { registerCliTransport } from '../road/transports.ts';
import { endWithIdentity } from '../service-tools/create-service-tool.ts';
import { runNpm } from '../service-tools/npm-package.ts';
import { commandLineToolsChanged } from '../tool-owner.ts';
import { ConnectorTools } from './connector-tools.ts';
import { createExecTool } from './exec-tool.ts';
import { CliSpools } from './spools.ts';
import { getToolSkills } from '../service-tools/tool-skills.ts';

const log = createCategoryLogger('CliConnectors');

let instance: ConnectorTools | undefined;

export function getConnectorTools(): ConnectorTools {
  instance ??= new ConnectorTools({
    connectors: () => getConnectorMarkets().managedCli,
    packages: new NpmPackages({ runNpm, log }),
    skills: getToolSkills(),
    leases: { open: openServerLease, closeAll: closeServerLeases },
    installation: () => packageInstallation,
  });
  return instance;
}

/** Lets the markets offer command-line tools, and prepares those that the user has installed. */
export function startConnectorTools(): Dispose {
  const markets = getConnectorMarkets();
  const disposals = [
    markets.register('cliRuntime', getConnectorTools()),
    followIdentity({
      accounts: getAuthManagerV2(),
      activate: () => markets.managedCli.prepareMissing(),
      log,
    }),
    endWithIdentity({ reconcile: () => markets.managedCli.prepareMissing() }),
    getMcpRuntime().service.extensions.onCliChanged(() => commandLineToolsChanged.emit()),
  ];
  return () => disposeAll(disposals);
}

/** Offers the tools to agents: in their shell, or as a tool where that cannot reach them. */
export function offerConnectorTools(): Dispose {
  const tools = getConnectorTools();
  const registry = BuiltinToolRegistry.getInstance();
  const execTool = createExecTool({
    spools: new CliSpools(() => getDevizovevPath('bin', CLI_CONNECTOR_SPOOL_DIR_NAME)),
  });
  const removeExecTool = registry.registerTool(execTool);
  const removeTransport = registerCliTransport({
    toolName: CLI_CONNECTOR_BASH_TOOL_NAME,
    description: 'Runs the command-line tool of a connector.',
    route: CLI_CONNECTOR_SHIM_ROUTE,
    readsInput: true,
    commands: () => tools.listCommands(),
    run: (invocation) => tools.run(invocation),
  });
  const unfollow = commandLineToolsChanged.on(() => registry.announceVisibilityChange());
  return () => disposeAll([removeExecTool, removeTransport, unfollow]);
}
