import { CHANNEL, getRuntimeReleaseVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { resolveLocalIdentitySourcePath } from '#main/lib/data/paths/source-directories.ts';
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

let startup: WindowsGpuStartup | null = null;

/** Decides once for the process. The plan's state is not stored here but by who watches the start. */
export function prepareWindowsGpuStartup(): WindowsGpuStartup {
  if (startup) return startup;
  const { blacklist, localConfigFileName } = resolveGpuCompatibility(
    profileDefinition.static.gpuCompatibility,
  );
  const store = new WindowsGpuConfigService({
    directory: resolveLocalIdentitySourcePath(),
    blacklist,
    fileName: localConfigFileName,
    log: createCategoryLogger('Gpu'),
  });
  const config = store.readLocalConfigSync();
  const context = readReleaseContext();
  const safeSoftware = ['--disable-gpu', '--disable-gpu-compositing'].some((option) =>
    process.argv.includes(option),
  );
  const plan = planGpuStartup(store.readStateSync(), config, context, safeSoftware);
  startup = Object.freeze({ store, config, context, plan });
  return startup;
}

export function readWindowsGpuStartup(): WindowsGpuStartup | null {
  return startup;
}

function readReleaseContext(): GpuReleaseContext {
  const version = getRuntimeReleaseVersion();
  return {
    // The last place is for the commit that a package was built from; no build of ours names it.
    releaseKey: JSON.stringify([applicationDirectory(), CHANNEL, version, '']),
    reliableVersion: getBuildNumberFromUpgradeVersion(version) !== 'unknown',
  };
}
