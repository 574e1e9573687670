import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { assertRuntimeLayout } from '../artifacts/ready-receipt.ts';
import type { DeviceSnapshot, LocalBackend, LocalModelConfiguration } from '../artifacts/types.ts';
import { createLlamaConfigIsolation } from './launch-environment.ts';
import {
  type LaunchEnvironment,
  LlamaRuntimeProcess,
  type LlamaRuntimeOptions,
  type RuntimeLaunch,
} from './llama-runtime.ts';
import {
  installManagedVcRuntime,
  removeManagedVcRuntimeTempDirectory,
} from './managed-vc-runtime.ts';
import { describeDiagnosticRecord } from './runtime-diagnostics.ts';
import { orderVulkanDevices, probeVulkanDevices, type VulkanDeviceInfo } from './vulkan-devices.ts';
import { createVulkanFitPlanner } from './vulkan-fit.ts';
import {
  assertAdrenoOpenClAvailable,
  assertVcRuntimeAvailable,
  assertVulkanLoaderAvailable,
  thisSystem,
} from './windows-prerequisites.ts';

export interface LocalModelRuntimeOptions extends LlamaRuntimeOptions {
  device: DeviceSnapshot;
  backend: LocalBackend;
  configuration: Pick<LocalModelConfiguration, 'inference'>;
  /** Spreads the model over several graphics cards. */
  isAdaptive?: boolean;
  system?: typeof thisSystem;
  log?: CategoryLogger;
}

/** The memory that stays free on each card for the screen and other programs. */
const reservedCardMemoryMiB = 1024;
/** The id of a llama.cpp build that is made for Intel's cards only. */
const intelRuntimeId = /^llama-b\d+-intel-opt-/;

/** Creates the server of this device. Before each launch it checks the drivers and chooses the graphics cards. */
export function createLocalModelRuntime(options: LocalModelRuntimeOptions): LlamaRuntimeProcess {
  const {
    device,
    backend,
    system = thisSystem,
    log = createCategoryLogger('LocalInferenceLlama'),
  } = options;
  return new LlamaRuntimeProcess({
    diagnosticObserver: (record) => log.info(describeDiagnosticRecord(record)),
    ...options,
    async beforeStart(launch) {
      // Virus scanners and other programs may have changed the files since the installation was verified.
      await assertRuntimeLayout(launch.artifacts.runtimeRoot, launch.manifest, launch.signal);
      if (backend === 'vulkan') await assertVulkanLoaderAvailable(device, system);
      if (backend === 'opencl-adreno') await assertAdrenoOpenClAvailable(device, system);
      await options.beforeStart?.(launch);
    },
    async resolvePathEntries(launch) {
      const given = (await options.resolvePathEntries?.(launch)) ?? [];
      return [...given, ...(await provideVcRuntime(launch, system))];
    },
    async resolveAdditionalArgs(launch, environment) {
      const given = (await options.resolveAdditionalArgs?.(launch, environment)) ?? [];
      return [...(await chooseInferenceArgs(launch, environment, options)), ...given];
    },
  });
}

/** Returns the directory with the Visual C++ libraries if the system has none of its own. */
async function provideVcRuntime(
  { manifest: { architecture }, artifacts, whenEnded }: RuntimeLaunch,
  system: typeof thisSystem,
): Promise<string[]> {
  try {
    await assertVcRuntimeAvailable(architecture, system);
    return [];
  } catch (error) {
    if (!hasErrorCode(error, 'WINDOWS_VC_RUNTIME_UNAVAILABLE')) throw error;
    const managed = await installManagedVcRuntime(architecture, artifacts);
    if (!managed) throw error;
    whenEnded(() => removeManagedVcRuntimeTempDirectory(managed.directory, managed.identity));
    return [managed.directory];
  }
}

async function chooseInferenceArgs(
  launch: RuntimeLaunch,
  environment: LaunchEnvironment,
  options: LocalModelRuntimeOptions,
): Promise<string[]> {
  const { contextSize, threads, batchSize, microBatchSize, gpuLayers, fit } =
    options.configuration.inference;
  const context = toArgs({ '--ctx-size': contextSize });
  const processing = toArgs({
    '--threads': threads,
    '--batch-size': batchSize,
    '--ubatch-size': microBatchSize,
  });
  const layers = options.backend === 'cpu' ? 0 : gpuLayers;
  const fixed = [...processing, ...context, ...toArgs({ '--n-gpu-layers': layers, '--fit': fit })];
  if (options.backend !== 'vulkan' || layers === 0) return fixed;

  const devices = await selectDevices(launch, environment, options);
  const [best] = devices;
  if (!best) return fixed;
  if (options.isAdaptive === true && layers === undefined) {
    const planned = await planDevices(launch, environment, options, devices, [
      ...processing,
      ...context,
    ]);
    if (planned) return [...processing, ...planned];
  }
  return [...fixed, '--device', best.runtimeId];
}

/** Returns the graphics cards, best first. Returns none if they cannot be listed: the server then chooses itself. */
async function selectDevices(
  { artifacts, manifest, signal, diagnostics }: RuntimeLaunch,
  { environment, pathEntries }: LaunchEnvironment,
  { spawn }: LocalModelRuntimeOptions,
): Promise<readonly VulkanDeviceInfo[]> {
  try {
    const found = await probeVulkanDevices(
      artifacts.runtimePath,
      { environment, signal },
      { pathEntries, spawn, intelGpuOnly: intelRuntimeId.test(manifest.runtime.id) },
    );
    const devices = orderVulkanDevices(found);
    diagnostics.record('device-selection', { devices });
    return devices;
  } catch (error) {
    signal.throwIfAborted();
    diagnostics.recordFailure('device-selection', error);
    return [];
  }
}

/** Returns the arguments that spread the model over the cards, or nothing if there is no plan. */
async function planDevices(
  { artifacts, signal, diagnostics }: RuntimeLaunch,
  { pathEntries }: LaunchEnvironment,
  options: LocalModelRuntimeOptions,
  devices: readonly VulkanDeviceInfo[],
  runtimeArgs: readonly string[],
): Promise<readonly string[] | undefined> {
  const plan = createVulkanFitPlanner({
    artifacts,
    runtimeArgs,
    pathEntries,
    env: options.env,
    spawn: options.spawn,
    createConfigIsolation: options.createConfigIsolation ?? createLlamaConfigIsolation,
    intelMmvOptimization: options.intelMmvOptimization === true,
    reserveMiB: reservedCardMemoryMiB,
  });
  try {
    const { args, ...placement } = await plan(devices, signal);
    diagnostics.record('device-plan', placement);
    return args;
  } catch (error) {
    signal.throwIfAborted();
    diagnostics.recordFailure('device-plan', error);
    // Without a plan, the server fits the model itself. It cannot add memory.
    if (hasErrorCode(error, 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT')) throw error;
    return undefined;
  }
}

function toArgs(settings: Record<string, string | number | undefined>): string[] {
  return Object.entries(settings).flatMap(([name, value]) =>
    value === undefined ? [] : [name, String(value)],
  );
}
