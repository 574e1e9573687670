import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';
import { resolveDeviceArtifacts } from '../artifacts/device-artifacts.ts';
import { selectVulkanVendorOptimization } from '../artifacts/device-manifest.ts';
import { LocalInferenceArtifactInstaller } from '../artifacts/installer.ts';
import type { ModelSource } from '../artifacts/model-manifest.ts';
import type { DeviceSnapshot } from '../artifacts/types.ts';
import type { DeviceProbe } from '../host/device-probe.ts';
import { createLocalModelRuntime, type LocalModelRuntimeOptions } from '../server/model-runtime.ts';
import { LocalInferencePrerequisiteChecker } from '../server/preflight.ts';
import type { EligibilityPolicy } from '../workflow/eligibility.ts';
import { createHealthCheck } from '../workflow/server-health.ts';
import type { LocalInferenceStateFile } from '../workflow/state-file.ts';
import { LocalInferenceWorkflow } from '../workflow/workflow.ts';
/** Any Windows computer that the server is built for. Whether the model fits is checked before its download. */
const eligibilityPolicy: EligibilityPolicy = {
  enabled: true,
  version: '1',
  profiles: [
    { id: 'windows-x64', platform: 'win32', architecture: 'x64' },
    { id: 'windows-arm64', platform: 'win32', architecture: 'arm64' },
  ],
};

/** Enough for the instructions and tools of the agent. */
export const defaultContextSize = 32_768;
const memoryBesideModelBytes = 1024 ** 3;
const networkProbeTimeoutMs = 10_000;
const progressIntervalMs = 250;

/** What the server needs of this system. */
export type LlamaRuntimeOptions = Pick<
  LocalModelRuntimeOptions,
  'additionalArgs' | 'spawn' | 'system'
>;

interface WorkflowDeps {
  dataDirectory: string;
  settings: LocalInferenceSettings;
  fetch: NetworkFetch;
  deviceProbe: DeviceProbe;
  runtime?: LlamaRuntimeOptions;
  source: ModelSource;
  stateFile: LocalInferenceStateFile;
  installDirectory: string;
}

/** Creates what installs the chosen model on this device and runs it with a llama.cpp server. */
export async function createLlamaWorkflow(
  device: DeviceSnapshot,
  {
    dataDirectory,
    settings,
    fetch,
    deviceProbe,
    runtime,
    source,
    stateFile,
    installDirectory,
  }: WorkflowDeps,
): Promise<LocalInferenceWorkflow> {
  const { backend, configuration, isAdaptive, manifest, findUpdate, acceptUpdate } =
    await resolveDeviceArtifacts({
      device: { snapshot: device, source, adaptiveGpuPlanning: true },
      settings,
      dataDirectory,
      fetch,
    });
  const { runtime: program, model } = manifest;
  const modelBytes = [model, ...(model.additionalFiles ?? [])].reduce(
    (sum, { sizeBytes }) => sum + sizeBytes,
    0,
  );
  // The service has just inspected the device.
  let known: DeviceSnapshot | undefined = device;
  const workflow = new LocalInferenceWorkflow({
    stateStore: stateFile,
    deviceProbe: {
      async inspect() {
        const inspected = known ?? (await deviceProbe.inspect());
        known = undefined;
        return inspected;
      },
    },
    prerequisites: new LocalInferencePrerequisiteChecker({ fetch }),
    artifacts: new LocalInferenceArtifactInstaller({ fetch, progressIntervalMs }),
    runtime: createLocalModelRuntime({
      ...runtime,
      device,
      backend,
      isAdaptive,
      configuration: {
        inference: { contextSize: defaultContextSize, ...configuration.inference },
      },
      intelMmvOptimization: selectVulkanVendorOptimization(device, backend) === 'intel',
    }),
    checkHealth: createHealthCheck({ fetch: globalThis.fetch }),
    findUpdate,
    acceptUpdate,
    artifactManifest: manifest,
    installDirectory,
    eligibilityPolicy,
    requirements: {
      installDirectory,
      // The program's archive and its files are there at the same time.
      minimumFreeDiskBytes: modelBytes + 4 * program.sizeBytes,
      manifest,
      minimumTotalMemoryBytes: modelBytes + memoryBesideModelBytes,
      networkProbeUrl: model.sourceUrl,
      networkProbeTimeoutMs,
      requireGpu: backend === 'vulkan' || backend === 'opencl-adreno',
      requireDriverVersion: backend === 'vulkan',
    },
  });
  await workflow.initialize();
  return workflow;
}
