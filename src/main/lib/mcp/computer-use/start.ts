import os from 'node:os';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity, type IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { withSkillDirectoryWatcherPaused } from '#main/lib/extensions/skill-management/skill-directory-watcher.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackResourceDownloadFailure } from '#main/lib/observability/resource-download-failure.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { computerUseConnectorName, type ComputerUseStatus } from '#shared/mcp/computer-use.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { OFFICIAL_COMPUTER_USE_RELEASES } from '#shared/profile/manifest/computer-use-release.ts';
import { CDN_DOWNLOAD_DOMAIN } from '#shared/profile/product-links.ts';
import { isOfficialNuvikworkProfileId } from '#shared/profile/profile-distribution.ts';
import { connectorLifecycle } from '../lifecycle/connector-lifecycle.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { ComputerUseActivity } from './activity.ts';
import { ComputerUseConnector } from './connector.ts';
import { ProviderEntry } from './provider-entry.ts';
import { ArchiveLoader } from './runtime/archives.ts';
import { MacPlugin } from './runtime/mac-plugin.ts';
import { ComputerUseRuntime } from './runtime/runtime-installer.ts';
import { macFiles, RuntimePaths } from './runtime/runtime-paths.ts';
import { syncComputerUseSkills } from './runtime/skills-sync.ts';

interface Deps {
  identity: IdentityStatusSource;
  computerUse: Pick<
    ComputerUseConnector,
    | 'initComputerUseConnectorOnStartup'
    | 'prefetchComputerUseRuntime'
    | 'teardownComputerUseConnector'
  > & {
    getComputerUseConnectorStatus: () => Promise<Pick<ComputerUseStatus, 'windowsInstallState'>>;
  };
}

const appleTeamIdentifier = 'NUVIKWORK0';
const log = createCategoryLogger('ComputerUse');

let connector: ComputerUseConnector | undefined;
let installation: ReturnType<typeof createRuntime> | undefined;

export function getComputerUseConnector(): ComputerUseConnector {
  connector ??= createConnector();
  return connector;
}

/** Installs the runtime if necessary and returns its files, for the screen capture of macOS. */
export async function getComputerUseFiles() {
  const { paths, runtime } = getRuntime();
  const executable = await runtime.ensureComputerUseBinary();
  const { pluginDir: pluginDirectory } = paths;
  const runtimeApplication = path.join(pluginDirectory, macFiles.runtimeApp);
  return { executable, pluginDirectory, runtimeApplication };
}

/** Restores the connector for each identity that signs in, and ends its runtime when the identity leaves. */
export function initComputerUseConnector(
  { identity, computerUse }: Deps = {
    identity: getAuthManagerV2(),
    computerUse: getComputerUseConnector(),
  },
): AsyncDispose {
  return followIdentity({
    accounts: identity,
    async activate(_scope, ending) {
      ending.add(() => computerUse.teardownComputerUseConnector());
      await computerUse.initComputerUseConnectorOnStartup();
      const { windowsInstallState } = await computerUse.getComputerUseConnectorStatus();
      if (windowsInstallState !== 'installed') return;
      // The connector keeps working with the runtime that it has.
      await computerUse.prefetchComputerUseRuntime().catch((error: unknown) => {
        log.warn('Failed to update the Computer Use runtime', { error: errorMessage(error) });
      });
    },
    log,
  });
}

function createConnector(): ComputerUseConnector {
  const machine = { platform: process.platform, arch: process.arch, release: os.release() };
  const fetch = getNetworkRuntime().getFetch();
  const {
    isIdentityMode,
    pool,
    identityConnectorConfigOwner: store,
    executionPolicy,
  } = getMcpRuntime();
  const { paths, runtime } = getRuntime();
  return new ComputerUseConnector({
    machine,
    isIdentityMode,
    runtime,
    entry: new ProviderEntry({ store, pool, accessPolicy: executionPolicy.getSnapshot }),
    activity: new ComputerUseActivity({ notifications: () => getShell().notifications, t }),
    environment: { fetch, watchdog: orphanWatchdog, workingDirectory: () => paths.inHome('work') },
    lifecycle: {
      markInstalled: () => connectorLifecycle.markConnectorInstalled(computerUseConnectorName),
      markReadyIfInstalled: () =>
        connectorLifecycle.markConnectorReadyIfInstalled(computerUseConnectorName),
    },
    syncSkills() {
      const directory = getSkillService().getUserSkillsDir();
      return withSkillDirectoryWatcherPaused(directory, () =>
        syncComputerUseSkills(paths.skillsStageDir, directory, log),
      );
    },
    log,
  });
}

function getRuntime() {
  installation ??= createRuntime();
  return installation;
}

function createRuntime() {
  const machine = { platform: process.platform, arch: process.arch, release: os.release() };
  const fetch = getNetworkRuntime().getFetch();
  const paths = createPaths();
  const trackFailure = trackResourceDownloadFailure;
  const runtime = new ComputerUseRuntime({
    paths,
    archives: new ArchiveLoader({ machine, fetch, delay, trackFailure, log }),
    mac: new MacPlugin({ runProgram, teamIdentifier: appleTeamIdentifier, log }),
    log,
  });
  return { paths, runtime };
}

function createPaths(): RuntimePaths {
  const { isPackaged, appPath } = getInstallation();
  return new RuntimePaths({
    platform: process.platform,
    arch: process.arch,
    env: process.env,
    home: getDevizovevPath('computer-use'),
    resourcesDirectory: path.join(appPath, 'resources'),
    isPackaged,
    mayBundleRuntime: AppProfile.isCustomerProfile,
    source: {
      releases: AppProfile.packaging.computerUseReleases ?? OFFICIAL_COMPUTER_USE_RELEASES,
      productKey: isOfficialNuvikworkProfileId(AppProfile.id) ? 'nuvikwork' : 'zevudazevud',
      cdnOrigin: CDN_DOWNLOAD_DOMAIN,
    },
    log,
  });
}
