import { homedir, tmpdir } from 'node:os';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { getPlatformProvider } from '#main/lib/system/platform/platform-provider.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { computerUseConnectorName } from '#shared/mcp/computer-use.ts';
import { getComputerUseConnector } from '../../computer-use/start.ts';
import { ConnectorAppIcons } from './app-icons.ts';
import { BrowserDetection } from './browser-detection.ts';
import { connectorLifecycle } from '../../lifecycle/connector-lifecycle.ts';
import { createFileIconReader } from './file-icon.ts';
import { appleApplications, microsoftApplications } from './icon-definitions.ts';
import { collectAppleState, collectMs365State } from './native-connectors.ts';
import { checkPermission } from './permission-checks.ts';
import { RecommendedConnectors } from './recommended-connectors.ts';

export type Recommended = ReturnType<typeof createRecommended>;

let instance: Recommended | undefined;

/** Returns the connectors that the application recommends, and what is known of their applications. */
export function getRecommended(): Recommended {
  return (instance ??= createRecommended());
}

function createRecommended() {
  const { platform } = process;
  const log = createCategoryLogger('RecommendedConnectors');
  // A folder that cannot be read holds nothing that the user could start.
  const exists = (file: string): Promise<boolean> => pathExists(file).catch(() => false);
  const connectors = new RecommendedConnectors(connectorLifecycle);
  connectors.register('computerUse', {
    async uninstallComputerUseConnector() {
      await getComputerUseConnector().uninstallComputerUseConnector();
      connectorLifecycle.markConnectorUninstalled(computerUseConnectorName);
    },
  });
  return {
    connectors,
    browsers: new BrowserDetection({ platform, runProgram, homeDirectory: homedir(), exists }),
    icons: new ConnectorAppIcons({
      platform,
      runProgram,
      readFileIcon: createFileIconReader({ platform, runProgram }),
      appleApplications,
      microsoftApplications,
      windowsEnvironment: () => getPlatformProvider().buildEnvironment(),
      temporaryDirectory: tmpdir(),
      exists,
      log,
    }),
    checkPermission: (kind: string) =>
      checkPermission(kind, { runProgram, checkPlatform: connectors.current.checkPermission }),
    async listNativeConnectorGroups() {
      const { apple, ms365 } = connectors.current;
      const groups = await Promise.all([collectAppleState(apple), collectMs365State(ms365)]);
      return groups.filter((group) => group !== undefined);
    },
  };
}
