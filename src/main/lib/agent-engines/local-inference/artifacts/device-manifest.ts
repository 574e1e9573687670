import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { type DeviceAccessPolicy, matchDeviceAccessRule } from '../device-rules.ts';
import { refuse } from './failures.ts';
import {
  type ModelSource,
  composeModelManifest,
  manifestForTarget,
  parseJsonDocument,
  parseLocalModelConfiguration,
  parseWith,
  readUpTo,
  validateArtifactManifest,
} from './model-manifest.ts';
import {
  type ArtifactManifest,
  type DeviceSnapshot,
  type LocalArchitecture,
  type LocalBackend,
  type LocalModelConfiguration,
  type RuntimeArtifact,
  localBackends,
  runtimeArtifactSchema,
} from './types.ts';
import { isSafeWindowsSegment } from './windows-paths.ts';

export interface DeviceManifestInput {
  snapshot: DeviceSnapshot;
  source: ModelSource;
  /** Takes the place of the source's own configuration. */
  modelConfiguration?: LocalModelConfiguration | undefined;
  backend?: string | undefined;
  /** Spreads the model over the graphics cards as their memory allows. */
  adaptiveGpuPlanning?: boolean | undefined;
  /** A build of the server for Vulkan that is used in place of the source's. */
  runtimeConfiguration?: LocalVulkanRuntimeConfiguration | undefined;
  /** The runtime of a newer release. */
  runtimeArtifact?: RuntimeArtifact | undefined;
}

export interface DeviceConfiguration {
  architecture: LocalArchitecture;
  backend: LocalBackend;
  configuration: LocalModelConfiguration;
  isAdaptive: boolean;
}

const batchSizeVariable = 'NUVIKWORK_LOCAL_MODEL_BATCH_SIZE';
const microBatchSizeVariable = 'NUVIKWORK_LOCAL_MODEL_MICRO_BATCH_SIZE';
const maxRuntimeConfigurationBytes = 256 * 1024;
const maxPathLength = 4096;

const requiredVulkanLibraries = ['ggml-base.dll', 'ggml-vulkan.dll', 'ggml.dll', 'llama.dll'];
/** The server's part for the processor comes as one library, or as one for each generation of processors. */
const processorLibrary = /^ggml-cpu(?:-[\w.]+)?\.dll$/;
const intelVendor = /^intel(?:\(r\))?(?: corporation)?$/i;
const amdVendor = /^(?:amd|advanced micro devices,? inc\.?)$/i;
const amdGraphics = /^amd radeon\b/i;
const amdDevicePolicy: DeviceAccessPolicy = {
  allow: [{ device: { architecture: 'x64', cpuManufacturer: 'AuthenticAMD' } }],
};

const localVulkanRuntimeSchema = z
  .strictObject({
    runtime: runtimeArtifactSchema,
    optimizations: z.strictObject({ intelFull: z.boolean().optional() }).default({}),
  })
  .refine(({ runtime, optimizations }) => {
    const isFullBuild = [runtime.id, runtime.fileName].some((name) =>
      /^llama-b\d+-intel-opt-/.test(name),
    );
    return !isFullBuild || optimizations.intelFull === true;
  }, 'Full Intel runtime identity requires intelFull metadata')
  .refine(({ runtime: { executableRelativePath, requiredFiles } }) => {
    const files = [executableRelativePath, ...requiredFiles.map((file) => file.relativePath)];
    const paths = new Set(files.map((file) => file.toLowerCase()));
    const names = Array.from(paths, (file) => path.posix.basename(file));
    return (
      paths.size === files.length &&
      requiredVulkanLibraries.every((library) => names.includes(library)) &&
      names.some((name) => processorLibrary.test(name))
    );
  }, 'Local Vulkan runtime library inventory is incomplete or duplicated');

export type LocalVulkanRuntimeConfiguration = z.output<typeof localVulkanRuntimeSchema>;

/** Decides how this computer runs the model. */
export function resolveDeviceConfiguration(input: DeviceManifestInput): DeviceConfiguration {
  const { snapshot, source, adaptiveGpuPlanning } = input;
  const { architecture } = snapshot.os;
  if (architecture === 'unknown') throw refuse('The processor of this computer is not supported');
  const configuration = parseLocalModelConfiguration(
    input.modelConfiguration ?? source.configuration,
  );
  const { backends, fit } = configuration.inference;
  const backend = input.backend
    ? parseBackend(input.backend)
    : findDefaultBackend(snapshot, source, backends);
  const isAdaptive = adaptiveGpuPlanning === true && backend === 'vulkan' && fit !== 'off';
  if (backends && !backends.includes(backend)) {
    throw refuse(`The model ${configuration.id} does not support the ${backend} backend`);
  }
  return {
    architecture,
    backend,
    configuration: isAdaptive ? adaptToGraphicsCards(configuration) : configuration,
    isAdaptive,
  };
}

/** Returns what has to be installed on this computer. */
export function composeDeviceArtifactManifest(input: DeviceManifestInput): ArtifactManifest {
  const { source, runtimeConfiguration, runtimeArtifact } = input;
  const { architecture, backend, configuration } = resolveDeviceConfiguration(input);
  const baseline = manifestForTarget(source, architecture, backend);
  let manifest = composeModelManifest(baseline, configuration, source);
  if (runtimeConfiguration && backend === 'vulkan') {
    manifest = replaceRuntime(manifest, runtimeConfiguration.runtime, 'local');
  }
  return runtimeArtifact ? replaceRuntime(manifest, runtimeArtifact, 'runtime') : manifest;
}

export function parseLocalVulkanRuntimeConfiguration(
  document: unknown,
): LocalVulkanRuntimeConfiguration {
  return parseWith(
    localVulkanRuntimeSchema,
    document,
    'The local Vulkan runtime configuration is invalid',
  );
}

/**
 * Returns the parsed JSON document. Throws if the path is not local, or a link leads to the file. `drive` finds the files of
 * Windows drives on another system.
 */
export async function readLocalVulkanRuntimeConfiguration(
  file: string,
  drive = { locate: (name: string) => name, nameOf: (location: string) => location },
): Promise<unknown> {
  const label = 'Local Vulkan runtime configuration';
  assertLocalWindowsFile(file, label);
  const [root = '', ...segments] = file.split(/[\\/]/);
  for (let length = 0; length < segments.length; length += 1) {
    const directory = `${[root, ...segments.slice(0, length)].join('\\')}${length === 0 ? '\\' : ''}`;
    if (!(await lstat(drive.locate(directory))).isDirectory()) {
      throw refuse(`${label} cannot use redirected directories`);
    }
  }
  const location = drive.locate(file);
  const named = await lstat(location, { bigint: true });
  if (!named.isFile()) throw refuse(`${label} must be a regular file without links`);
  const real = drive.nameOf(await realpath(location));
  assertLocalWindowsFile(real, label);
  if (normalizeName(real) !== normalizeName(file)) {
    throw refuse(`${label} cannot use redirected paths`);
  }
  const handle = await openExamined(location, named);
  if (!handle) throw refuse(`${label} changed while opening`);
  try {
    const buffer = Buffer.alloc(maxRuntimeConfigurationBytes + 1);
    const length = await readUpTo(handle, buffer);
    if (length > maxRuntimeConfigurationBytes) throw refuse(`${label} exceeds 256 KiB`);
    return parseJsonDocument(buffer.subarray(0, length));
  } finally {
    await handle.close();
  }
}

/** Returns whose graphics cards the server is optimised for, if any. */
export function selectVulkanVendorOptimization(
  { os, cpu, gpus, memory }: DeviceSnapshot,
  backend: string,
): 'intel' | 'amd' | undefined {
  if (backend !== 'vulkan' || os.platform !== 'win32' || os.architecture !== 'x64')
    return undefined;
  const isIntel = gpus.some(
    ({ vendor = '', id = '' }) => intelVendor.test(vendor.trim()) || /^PCI\\VEN_8086&/i.test(id),
  );
  if (isIntel) return 'intel';
  const isAmdComputer = matchDeviceAccessRule(amdDevicePolicy, {
    architecture: os.architecture,
    manufacturer: '',
    model: '',
    cpuManufacturer: cpu.manufacturer ?? '',
    cpuName: cpu.model ?? '',
    installedMemoryBytes: memory.totalBytes ?? Number.NaN,
    registryMatches: [],
  });
  const hasOnlyAmd =
    gpus.length > 0 &&
    gpus.every(
      ({ vendor = '', model, driverVersion = '' }) =>
        amdVendor.test(vendor.trim()) &&
        amdGraphics.test(model.trim()) &&
        driverVersion.trim() !== '',
    );
  return isAmdComputer && hasOnlyAmd ? 'amd' : undefined;
}

/** Applies the batch sizes that the environment sets, for tests of a computer's speed. */
export function applyBatchSizeOverrides(
  configuration: LocalModelConfiguration,
  environment: Readonly<Record<string, string | undefined>>,
): LocalModelConfiguration {
  const batchSize = readWholeNumber(environment, batchSizeVariable);
  const microBatchSize = readWholeNumber(environment, microBatchSizeVariable);
  if (batchSize === undefined && microBatchSize === undefined) return configuration;
  const { inference } = configuration;
  if (batchSize === undefined && inference.batchSize === undefined) {
    throw refuse('An explicit micro batch override requires a configured batch size');
  }
  return parseLocalModelConfiguration({
    ...configuration,
    inference: {
      ...inference,
      ...(batchSize !== undefined && { batchSize }),
      ...(microBatchSize !== undefined && { microBatchSize }),
    },
  });
}

/** Takes the first backend that the source has a runtime for and the computer has the hardware for. */
function findDefaultBackend(
  { os, gpus }: DeviceSnapshot,
  source: ModelSource,
  preferred: readonly LocalBackend[] = localBackends,
): LocalBackend {
  const hasGraphics = (name: RegExp): boolean =>
    gpus.some(
      ({ vendor = '', model, driverVersion }) =>
        Boolean(driverVersion) && name.test(`${vendor} ${model}`),
    );
  const needs = { vulkan: /./, cuda: /nvidia/i, 'opencl-adreno': /adreno/i };
  const usable = preferred.find(
    (backend) =>
      source.runtimes.some(
        (runtime) =>
          runtime.architecture === os.architecture &&
          runtime.backend === backend &&
          !runtime.profile,
      ) &&
      (backend === 'cpu' || hasGraphics(needs[backend])),
  );
  return usable ?? preferred[0] ?? 'cpu';
}

function parseBackend(name: string): LocalBackend {
  const backend = localBackends.find((known) => known === name);
  if (backend) return backend;
  throw refuse(`The ${name} backend is unknown`);
}

/** The planner decides how much of the model each graphics card takes. */
function adaptToGraphicsCards(configuration: LocalModelConfiguration): LocalModelConfiguration {
  const { gpuLayers: _fixed, ...inference } = configuration.inference;
  return { ...configuration, inference: { ...inference, fit: 'on' } };
}

/** Another runtime always gives another version, so that the installed one is replaced. */
function replaceRuntime(
  manifest: ArtifactManifest,
  runtime: RuntimeArtifact,
  mark: string,
): ArtifactManifest {
  const version = `${manifest.version}-${mark}-${sha256Hex(JSON.stringify(runtime))}`;
  return validateArtifactManifest({ ...manifest, version, runtime });
}

function assertLocalWindowsFile(file: string, label: string): void {
  const isLocal =
    file.length <= maxPathLength &&
    /^[a-z]:[\\/]/i.test(file) &&
    file.slice(3).split(/[\\/]/).every(isSafeWindowsSegment);
  if (!isLocal) throw refuse(`${label} requires a local absolute Windows file path`);
}

function normalizeName(file: string): string {
  return file.replaceAll('/', '\\').toLowerCase();
}

function readWholeNumber(
  environment: Readonly<Record<string, string | undefined>>,
  name: string,
): number | undefined {
  const text = environment[name]?.trim();
  if (!text) return undefined;
  const value = Number(text);
  if (/^\d+$/.test(text) && Number.isSafeInteger(value) && value > 0) return value;
  throw refuse(`${name} must be a whole number`);
}
