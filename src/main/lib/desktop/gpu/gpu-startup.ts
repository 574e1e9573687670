import { getWindowsInstallRootDir } from '#main/lib/config/install-layout.ts';
import { getInstallation, getRuntimeReleaseVersion } from '#main/lib/config/release.ts';
import { resolveLocalIdentitySourcePath } from '#main/lib/data/paths/source-directories.ts';
import { buildValues } from '#shared/build-values.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { getBuildNumberFromUpgradeVersion } from '#shared/profile/release-version.ts';
import { resolveGpuCompatibility } from './gpu-blacklist.ts';
import { type GpuConfig, WindowsGpuConfigService } from './gpu-config-service.ts';
import { type GpuReleaseContext, type GpuStartupPlan, planGpuStartup } from './gpu-plan.ts';

export interface WindowsGpuStartup {
  readonly store: WindowsGpuConfigService;
  readonly config: GpuConfig;
  readonly context: GpuReleaseContext;
  readonly plan: GpuStartupPlan;
}

interface ReleaseDeps {
  readVersion: () => string;
  readInstallRoot: () => string;
  build: Pick<typeof buildValues, 'channel' | 'commitId'>;
  log: Pick<CategoryLogger, 'warn'>;
}

let startup: WindowsGpuStartup | null = null;

/**
 * Creates the start-up snapshot on the first call. It writes nothing; the GPU runtime stores the plan's state.
 */
export function prepareWindowsGpuStartup(): WindowsGpuStartup {
  if (startup) return startup;
  const { blacklist, localConfigFileName } = resolveGpuCompatibility(
    profileDefinition.static.gpuCompatibility,
  );
  const directory = resolveLocalIdentitySourcePath();
  const store = new WindowsGpuConfigService({
    directory,
    blacklist,
    fileName: localConfigFileName,
  });
  const config = store.readLocalConfigSync();
  const context = readReleaseContext(directory, {
    readVersion: getRuntimeReleaseVersion,
    readInstallRoot: () => getWindowsInstallRootDir(getInstallation()),
    build: buildValues,
    log: console,
  });
  const safeSoftware = ['--disable-gpu', '--disable-gpu-compositing'].some((option) =>
    process.argv.includes(option),
  );
  const plan = planGpuStartup(store.readStateSync(), config, context, safeSoftware);
  startup = Object.freeze({ store, config, context, plan });
  return startup;
}

/** Identifies the running release. Failed starts are not counted for a release that cannot be identified. */
export function readReleaseContext(deviceRoot: string, deps: ReleaseDeps): GpuReleaseContext {
  const { channel, commitId } = deps.build;
  let isIdentified = true;
  const readOr = (read: () => string, fallback: string): string => {
    try {
      return read();
    } catch (error) {
      deps.log.warn('GPU release identity unavailable; automatic startup trials disabled', error);
      isIdentified = false;
      return fallback;
    }
  };
  const version = readOr(deps.readVersion, 'unknown');
  const installRoot = readOr(deps.readInstallRoot, deviceRoot);
  const hasBuildNumber = getBuildNumberFromUpgradeVersion(version) !== 'unknown';
  return {
    releaseKey: JSON.stringify([installRoot, channel, version, commitId]),
    reliableVersion: isIdentified && (hasBuildNumber || /^[0-9a-f]{7,40}$/i.test(commitId)),
  };
}
