import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { decideConnectorAccess } from '#main/lib/mcp/access/access-policy.ts';
import type { CommonCliInstallation } from '#main/lib/mcp/markets/managed-cli/cli-runtime.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { readPackageRegistry } from '#shared/profile/static-records.ts';
import { getToolSkills } from '../service-tools/tool-skills.ts';
import { commandLineTools as marketTools } from '../market/tools.ts';
import { registerCliTransport } from '../road/transports.ts';
import { endWithIdentity } from '../service-tools/create-service-tool.ts';
import { runNpm } from '../service-tools/npm-package.ts';
import { commandLineToolsChanged } from '../tool-owner.ts';
import { NpmPackages } from './npm-packages.ts';
import { PackageTools } from './package-tools.ts';

const log = createCategoryLogger('CliConnectors');

export const commandLineTools = createPackageTools();

/** Adds the tool of a ZIP file that the user has chosen. */
export const packageInstallation: CommonCliInstallation = {
  captureLifecycle() {
    const scope = requireChatIdentityScope();
    return { assertIdentity: () => assertLocalIdentityScope(scope) };
  },
  importPackage: (file) => commandLineTools.add({ file }),
};

/** Offers the tools to the agent's shell. */
export function startPackageTools(): Dispose {
  return registerCliTransport({
    toolName: 'common_cli_bash',
    description: 'Runs a command-line tool that the user has added.',
    readsInput: true,
    commands: () => commandLineTools.listCommands(),
    run: (invocation) => commandLineTools.execute(invocation),
  });
}

function createPackageTools(): PackageTools {
  const tools = new PackageTools({
    getRoot: (identityKey) => pathManager.getSdkResourceDir('command-line-tools', identityKey),
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    packages: new NpmPackages({
      runNpm,
      registry: readPackageRegistry(AppProfile.npmToolRelease),
      log,
    }),
    skills: getToolSkills(),
    createEnvironment: buildEngineProcessEnv,
    async listMarketCommands() {
      return (await marketTools.list()).flatMap(({ commands }) => commands);
    },
    isAllowed: ({ name: id, runtime: { logicalCommand: command } }) =>
      decideConnectorAccess(
        getMcpRuntime().executionPolicy.getSnapshot(),
        { source: 'custom', id, command },
        'execute',
      ),
    onChanged: () => commandLineToolsChanged.emit(),
    log,
  });
  endWithIdentity(tools);
  return tools;
}
