import { freemem } from 'node:os';
import path from 'node:path';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { InstalledArtifacts } from '../artifacts/types.ts';
import { lstatIfPresent, verifyArtifactFile } from '../artifacts/verification.ts';
import { buildLlamaRuntimeEnvironment, type LlamaConfigIsolation } from './launch-environment.ts';
import type { SpawnProgram } from './llama-runtime.ts';
import { runLlamaTool } from './llama-tool.ts';
import type { VulkanDeviceInfo } from './vulkan-devices.ts';

type FitArtifacts = Pick<InstalledArtifacts, 'runtimePath' | 'modelPath' | 'manifest'>;

/** How a model is spread over the graphics cards and the computer's memory. */
export interface VulkanFitPlan {
  devices: readonly string[];
  contextSize: number;
  /** "-1" and "all" put every layer on the cards. */
  gpuLayers: string;
  /** The part of the model that the cards cannot hold, as far as its size tells. */
  systemMemoryMiB: number;
  /** What the server is started with. */
  args: readonly string[];
}

export interface VulkanFitPlannerOptions {
  artifacts: FitArtifacts;
  /** The arguments of the launch that decide how much memory the model takes. */
  runtimeArgs: readonly string[];
  createConfigIsolation: () => Promise<LlamaConfigIsolation>;
  env?: Readonly<Record<string, string | undefined>> | undefined;
  intelMmvOptimization?: boolean;
  pathEntries?: readonly string[];
  spawn?: SpawnProgram | undefined;
  /** Memory that stays free on each card. */
  reserveMiB: number;
  availableSystemMemoryBytes?: () => number;
}

const helperName = 'llama-fit-params.exe';
const helperTimeoutMs = 120_000;
const bytesPerMiB = 1_048_576;

/** Returns the path of the runtime's fit helper. Throws unless it and its libraries are those of the manifest. */
export async function verifyVulkanFitHelper(
  { artifacts }: { artifacts: FitArtifacts },
  signal?: AbortSignal,
): Promise<string> {
  const { executableRelativePath, requiredFiles } = artifacts.manifest.runtime;
  const folder = path.posix.dirname(executableRelativePath);
  const directory = path.dirname(artifacts.runtimePath);
  const libraries = requiredFiles
    .map(({ relativePath }) => relativePath)
    .filter((file) => path.posix.dirname(file) === folder && /\.dll$/i.test(file))
    .map((file) => path.posix.basename(file));
  for (const name of [helperName, ...libraries]) {
    signal?.throwIfAborted();
    const relativePath = path.posix.join(folder, name);
    const expected = requiredFiles.find((file) => file.relativePath === relativePath);
    if (!expected) {
      throw invalidHelper(
        `Managed Vulkan runtime is missing ${name}; update its runtime artifact to enable multi-GPU auto-fit`,
      );
    }
    const file = path.join(directory, name);
    const found = await lstatIfPresent(file);
    if (!found?.isFile() || Number(found.size) !== expected.sizeBytes) {
      throw invalidHelper(`Vulkan fit helper failed file validation: ${name}`);
    }
    if (!(await verifyArtifactFile(file, expected, signal))) {
      throw invalidHelper(`Vulkan fit helper failed checksum validation: ${name}`);
    }
  }
  return path.join(directory, helperName);
}

/** Returns a function that plans how the model fits the given cards. */
export function createVulkanFitPlanner(
  options: VulkanFitPlannerOptions,
): (devices: readonly VulkanDeviceInfo[], signal?: AbortSignal) => Promise<VulkanFitPlan> {
  const { artifacts, reserveMiB, availableSystemMemoryBytes = freemem, env, pathEntries } = options;
  const plan = async (
    devices: readonly VulkanDeviceInfo[],
    signal?: AbortSignal,
  ): Promise<VulkanFitPlan> => {
    const helper = await verifyVulkanFitHelper({ artifacts }, signal);
    const names = devices.map(({ runtimeId }) => runtimeId);
    const args = [
      '--model',
      artifacts.modelPath,
      ...options.runtimeArgs,
      '--device',
      names.join(','),
      '--fit-target',
      String(reserveMiB),
    ];
    const isolation = await options.createConfigIsolation();
    let output: string;
    try {
      const environment = buildLlamaRuntimeEnvironment({
        isolation,
        ...(env && { environment: env }),
        ...(pathEntries && { pathEntries }),
        intelMmvOptimization: options.intelMmvOptimization === true,
      });
      ({ stdout: output } = await runLlamaTool(helper, args, {
        environment,
        timeoutMs: helperTimeoutMs,
        signal,
        spawn: options.spawn,
        onLateExit: () => void isolation.cleanup().catch(() => {}),
      }));
    } catch (error) {
      // A helper that cannot be ended still uses the directory.
      if (!hasErrorCode(error, 'LOCAL_VULKAN_FIT_HELPER_STILL_RUNNING')) await isolation.cleanup();
      throw error;
    }
    await isolation.cleanup();
    signal?.throwIfAborted();
    const availableSystemMemoryMiB = Math.floor(availableSystemMemoryBytes() / bytesPerMiB);
    return computePlan(output, {
      devices,
      reserveMiB,
      availableSystemMemoryMiB,
      modelBytes: modelBytes(artifacts),
    });
  };
  return async (devices, signal) => {
    try {
      return await plan(devices, signal);
    } catch (error) {
      signal?.throwIfAborted();
      throw error;
    }
  };
}

/**
 * Reads the helper's answer: the context size, the number of layers on the cards, and, if the model does not fit one card,
 * the share of each card and the tensors that stay in the computer's memory.
 */
function computePlan(
  output: string,
  memory: {
    devices: readonly VulkanDeviceInfo[];
    reserveMiB: number;
    availableSystemMemoryMiB: number;
    modelBytes: number;
  },
): VulkanFitPlan {
  const answer = output
    .split('\n')
    .map((line) => line.trim())
    .findLast((line) => line.startsWith('-c '));
  const parsed =
    /^-c (\d+) -ngl (-?\d+|all|auto)(?: -ts ([\d.,]+))?(?: -ot (?:"([^"]+)"|(\S+)))?$/.exec(
      answer ?? '',
    );
  if (!parsed) throw new Error('Vulkan fit helper gave no plan');
  const [, contextSize, gpuLayers = '', split, quotedTensors, tensors = quotedTensors] = parsed;

  const { devices, reserveMiB, availableSystemMemoryMiB } = memory;
  const usable = devices.reduce(
    (sum, { freeMemoryMiB }) => sum + Math.max(0, freeMemoryMiB - reserveMiB),
    0,
  );
  const systemMemoryMiB = Math.max(0, Math.ceil(memory.modelBytes / bytesPerMiB) - usable);
  if (systemMemoryMiB > availableSystemMemoryMiB) {
    throw new CodedError('LOCAL_RUNTIME_MEMORY_INSUFFICIENT', {
      message: `The model needs ${systemMemoryMiB} MiB of memory besides the graphics cards, but ${availableSystemMemoryMiB} MiB are free`,
    });
  }
  const names = devices.map(({ runtimeId }) => runtimeId);
  return {
    devices: names,
    contextSize: Number(contextSize),
    gpuLayers,
    systemMemoryMiB,
    args: [
      '--device',
      names.join(','),
      '--fit',
      'off',
      '--ctx-size',
      contextSize!,
      '--n-gpu-layers',
      gpuLayers,
      ...(split ? ['--tensor-split', split] : []),
      ...(tensors ? ['--override-tensor', tensors] : []),
    ],
  };
}

function modelBytes({ manifest: { model } }: FitArtifacts): number {
  return [model, ...(model.additionalFiles ?? [])].reduce((sum, file) => sum + file.sizeBytes, 0);
}

function invalidHelper(message: string): CodedError {
  return new CodedError('LOCAL_VULKAN_FIT_HELPER_INVALID', { message });
}
