import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';
import {
  type DeviceConfiguration,
  type DeviceManifestInput,
  applyBatchSizeOverrides,
  composeDeviceArtifactManifest,
  parseLocalVulkanRuntimeConfiguration,
  readLocalVulkanRuntimeConfiguration,
  resolveDeviceConfiguration,
} from './device-manifest.ts';
import { loadLocalModelConfigurationFile } from './model-manifest.ts';
import { loadRuntimeUpdateState } from './runtime-updates.ts';
import type { ArtifactManifest } from './types.ts';

const modelConfigurationVariable = 'NUVIKWORK_LOCAL_MODEL_CONFIGURATION';
const vulkanRuntimeVariable = 'NUVIKWORK_LOCAL_VULKAN_RUNTIME';

export interface DeviceArtifacts extends DeviceConfiguration {
  manifest: ArtifactManifest;
  /** Returns the manifest with a newer runtime, if there is one. Missing if the profile names no update source. */
  findUpdate?: () => Promise<ArtifactManifest | undefined>;
  /** Has later starts use the found runtime. Callers must have installed it. */
  acceptUpdate: () => Promise<void>;
}

/** Decides what has to be installed on this computer, with the newest runtime that is known. */
export async function resolveDeviceArtifacts(options: {
  device: Pick<DeviceManifestInput, 'snapshot' | 'source' | 'adaptiveGpuPlanning'>;
  settings: Pick<LocalInferenceSettings, 'backend' | 'runtimeUpdateManifestUrl'>;
  dataDirectory: string;
  fetch: NetworkFetch;
  environment?: Readonly<Record<string, string | undefined>>;
}): Promise<DeviceArtifacts> {
  const { device, settings, dataDirectory, fetch, environment = process.env } = options;
  const modelFile = environment[modelConfigurationVariable];
  const runtimeFile = environment[vulkanRuntimeVariable];
  const input: DeviceManifestInput = {
    ...device,
    backend: settings.backend,
    modelConfiguration: applyBatchSizeOverrides(
      modelFile ? await loadLocalModelConfigurationFile(modelFile) : device.source.configuration,
      environment,
    ),
    ...(runtimeFile && {
      runtimeConfiguration: parseLocalVulkanRuntimeConfiguration(
        await readLocalVulkanRuntimeConfiguration(runtimeFile),
      ),
    }),
  };
  const baseline = composeDeviceArtifactManifest(input);
  const updates = await loadRuntimeUpdateState({ baseline, dataDirectory });
  const compose = (runtimeArtifact = updates.runtimeArtifact): ArtifactManifest =>
    composeDeviceArtifactManifest({ ...input, runtimeArtifact });
  const updateSource = settings.runtimeUpdateManifestUrl;
  return {
    ...resolveDeviceConfiguration(input),
    manifest: compose(),
    acceptUpdate: () => updates.accept(),
    ...(updateSource && {
      async findUpdate() {
        const runtime = await updates.check(updateSource, fetch);
        return runtime && compose(runtime);
      },
    }),
  };
}
