import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';
import { type DeviceAccessPolicy, matchDeviceAccessRule } from '../device-rules.ts';
import { isWindowsLocalModelRegistryEnabled } from '../sessions/preview-switch.ts';
import type { LocalInferenceProduct } from '../workflow/types.ts';
import { DeviceAccessProbe, type DeviceAccessSnapshot } from './device-facts.ts';
import { getLocalInferenceDirectory } from './product-files.ts';
import type { OnInvalidSettings, ProductOptions } from './product-strategies.ts';

/** How far the model on this device is offered: to everybody whose device is suited, or to nobody yet. */
type RolloutStage = 'disabled' | 'enabled';
const rolloutStage: RolloutStage = 'enabled';

/** The devices that run a model of usual size well, unless the profile names its own. */
const defaultDeviceAccess: DeviceAccessPolicy = {
  allow: [
    {
      device: {
        architecture: 'x64',
        cpuManufacturer: 'GenuineIntel',
        minimumInstalledMemoryGiB: 8,
      },
    },
    {
      device: {
        architecture: 'x64',
        cpuManufacturer: 'AuthenticAMD',
        minimumInstalledMemoryGiB: 8,
      },
    },
    {
      device: { architecture: 'arm64', cpuNamePrefix: 'Snapdragon', minimumInstalledMemoryGiB: 8 },
    },
    { device: { architecture: 'arm64', gpuFamily: 'nvidia-rtx-spark' } },
  ],
};

interface ExposureOptions {
  stage?: RolloutStage;
  debugEnabled?: boolean;
  probeDeviceAccess?: () => Promise<DeviceAccessSnapshot | undefined>;
  registryEnabled?: () => Promise<boolean>;
  resolveService?: (
    onInvalid: OnInvalidSettings,
    options: ProductOptions,
  ) => Promise<LocalInferenceProduct | undefined>;
  settings?: LocalInferenceSettings;
  log?: CategoryLogger;
}

/**
 * Returns the service of the model on this device, or undefined if it is not offered here. Its modules are loaded only
 * when it is.
 */
export async function resolveLocalInferenceExposure(
  onInvalid: OnInvalidSettings,
  options: ExposureOptions = {},
): Promise<LocalInferenceProduct | undefined> {
  const {
    stage = rolloutStage,
    debugEnabled = process.env.NUVIKWORK_LOCAL_INFERENCE_DEBUG === '1',
    settings = AppProfile.localInferenceStartup,
    log = createCategoryLogger('LocalInference'),
    registryEnabled = () => isWindowsLocalModelRegistryEnabled({ log }),
  } = options;
  if (!debugEnabled && stage !== 'enabled') return undefined;

  const policy = settings.deviceAccess ?? defaultDeviceAccess;
  const probe = options.probeDeviceAccess ?? (() => createProbe(log).read(policy));
  const snapshot = await probe().catch((error: unknown) => {
    log.debug('Failed to read the facts of this device', { error: errorMessage(error) });
    return undefined;
  });
  const deviceAuthorized =
    snapshot !== undefined &&
    matchDeviceAccessRule(policy, { ...snapshot.facts, registryMatches: snapshot.registryMatches });
  const productEnabled = debugEnabled || deviceAuthorized || (await registryEnabled());
  log.info('Local model product exposure resolved', {
    deviceAuthorized,
    debugEnabled,
    productEnabled,
    architecture: snapshot?.facts.architecture,
    gpuNames: snapshot?.facts.gpuNames,
  });
  if (!productEnabled) return undefined;
  const resolveService = options.resolveService ?? loadProductService;
  return resolveService(onInvalid, {
    exposureAuthorizedByProduct: true,
    deviceAccessSnapshot: snapshot ?? null,
  });
}

function createProbe(log: CategoryLogger): DeviceAccessProbe {
  return new DeviceAccessProbe({
    cacheFile: path.join(getLocalInferenceDirectory(), 'device-facts.json'),
    onCacheStatus: (status) => log.info('Local model device facts cache', status),
  });
}

const loadProductService: NonNullable<ExposureOptions['resolveService']> = async (...args) => {
  const { resolveWindowsLocalInferenceProductService } = await import('./product-strategies.ts');
  return resolveWindowsLocalInferenceProductService(...args);
};
