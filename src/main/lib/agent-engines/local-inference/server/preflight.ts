import { readdir, statfs } from 'node:fs/promises';
import path from 'node:path';
import { withDeadline } from '#shared/async/deadline.ts';
import { installFolders } from '../artifacts/artifact-paths.ts';
import { modelArtifactFiles } from '../artifacts/model-manifest.ts';
import type { ArtifactManifest, DeviceSnapshot } from '../artifacts/types.ts';
import { lstatIfPresent } from '../artifacts/verification.ts';
import type { PreflightCheck, PreflightReport, PreflightRequirements } from './types.ts';
import {
  hasDriverVersion,
  readInstallVolumeFileSystem,
  resolveInstallVolumeDirectory,
} from './windows-prerequisites.ts';

interface PreflightDeps {
  /** Describes the file system that holds a directory. */
  readFileSystem: (directory: string) => Promise<{ bavail: bigint; bsize: bigint; type?: string }>;
  /** Rejects if there is no answer. */
  probeNetwork: (url: string, signal: AbortSignal) => Promise<unknown>;
  now: () => number;
}

/** Files of models are larger than these file systems allow. */
const unsuitableFileSystems = new Set(['FAT', 'FAT12', 'FAT16', 'FAT32']);

/** Checks whether this computer can install and run a model. */
export class LocalInferencePrerequisiteChecker {
  readonly #deps: PreflightDeps;

  constructor(deps: Partial<PreflightDeps> & { fetch: typeof globalThis.fetch }) {
    const { fetch, ...replaced } = deps;
    this.#deps = {
      readFileSystem,
      async probeNetwork(url, signal) {
        const response = await fetch(url, { method: 'HEAD', signal });
        await response.body?.cancel();
      },
      now: Date.now,
      ...replaced,
    };
  }

  /** Reports an unmet requirement as a failed check. Throws only if a check itself fails. */
  async inspect(
    device: DeviceSnapshot,
    requirements: PreflightRequirements,
    signal?: AbortSignal,
  ): Promise<PreflightReport> {
    const checks = [
      await this.#checkDisk(requirements),
      checkMemoryRequirement(device, requirements),
      await this.#checkNetwork(requirements, signal),
      checkGpuDriverRequirement(device, requirements),
    ];
    signal?.throwIfAborted();
    const passed = checks.every(({ required, status }) => !required || status === 'passed');
    return { checkedAt: this.#deps.now(), passed, checks };
  }

  async #checkDisk(requirements: PreflightRequirements): Promise<PreflightCheck> {
    const { installDirectory, manifest, minimumFreeDiskBytes } = requirements;
    const present = manifest ? await measurePresentFiles(manifest, installDirectory) : 0;
    const expected = Math.max(0, minimumFreeDiskBytes - present);
    const { bavail, bsize, type } = await this.#deps.readFileSystem(installDirectory);
    const check = { id: 'disk', required: true } as const;
    if (type && unsuitableFileSystems.has(type)) {
      return failed(check, 'NTFS', type, 'FILE_SYSTEM_UNSUPPORTED');
    }
    const actual = Number(bavail * bsize);
    if (actual < expected) return failed(check, expected, actual, 'DISK_SPACE_INSUFFICIENT');
    return { ...check, status: 'passed', expected, actual };
  }

  async #checkNetwork(
    { networkProbeUrl: url, networkProbeTimeoutMs: timeout }: PreflightRequirements,
    signal?: AbortSignal,
  ): Promise<PreflightCheck> {
    // Files that come from a folder need no network.
    if (!/^https?:/i.test(url)) return { id: 'network', required: false, status: 'skipped' };
    const check = { id: 'network', required: true } as const;
    const expected = 'reachable';
    try {
      await withDeadline(timeout, (inner) => this.#deps.probeNetwork(url, inner), {
        ...(signal && { signal }),
      });
      return { ...check, status: 'passed', expected, actual: expected };
    } catch {
      signal?.throwIfAborted();
      return failed(check, expected, 'unreachable', 'NETWORK_UNAVAILABLE');
    }
  }
}

export function checkMemoryRequirement(
  { memory }: Pick<DeviceSnapshot, 'memory'>,
  requirements: Pick<
    PreflightRequirements,
    'minimumTotalMemoryBytes' | 'minimumAvailableMemoryBytes'
  >,
): PreflightCheck {
  const check = { id: 'memory', required: true } as const;
  const { minimumAvailableMemoryBytes: available, minimumTotalMemoryBytes: total } = requirements;
  const { availableBytes = 'unknown', totalBytes = 'unknown' } = memory;
  const isEnough = (actual: number | 'unknown', expected: number): boolean =>
    actual !== 'unknown' && actual >= expected;
  if (available !== undefined && !isEnough(availableBytes, available)) {
    return failed(check, available, availableBytes, 'AVAILABLE_MEMORY_INSUFFICIENT');
  }
  if (!isEnough(totalBytes, total)) return failed(check, total, totalBytes, 'MEMORY_INSUFFICIENT');
  return { ...check, status: 'passed', expected: total, actual: totalBytes };
}

export function checkGpuDriverRequirement(
  { gpus }: Pick<DeviceSnapshot, 'gpus'>,
  {
    requireGpu = false,
    requireDriverVersion = false,
  }: Pick<PreflightRequirements, 'requireGpu' | 'requireDriverVersion'>,
): PreflightCheck {
  if (!requireGpu) return { id: 'driver', required: false, status: 'skipped' };
  const check = { id: 'driver', required: true } as const;
  const expected = requireDriverVersion ? 'gpu_with_driver' : 'gpu';
  if (gpus.length === 0) return failed(check, expected, 'missing_gpu', 'GPU_UNAVAILABLE');
  const hasDriver = gpus.some(hasDriverVersion);
  const actual = hasDriver ? 'gpu_with_driver' : 'gpu_without_driver';
  if (requireDriverVersion && !hasDriver) {
    return failed(check, expected, actual, 'DRIVER_UNAVAILABLE');
  }
  return { ...check, status: 'passed', expected, actual };
}

function failed(
  check: Pick<PreflightCheck, 'id' | 'required'>,
  expected: string | number,
  actual: string | number,
  code: string,
): PreflightCheck {
  return { ...check, status: 'failed', expected, actual, code };
}

/** Returns the size of the files that an earlier installation or an interrupted one has left for this one. */
async function measurePresentFiles(
  manifest: ArtifactManifest,
  installDirectory: string,
): Promise<number> {
  const { model, staging } = installFolders(installDirectory);
  const sizeOf = async (file: string): Promise<number> => {
    const found = await lstatIfPresent(file);
    return found?.isFile() ? Number(found.size) : 0;
  };
  let sum = 0;
  for (const { fileName, relativePath = fileName, sizeBytes } of modelArtifactFiles(manifest)) {
    if ((await sizeOf(path.join(model, relativePath))) === sizeBytes) sum += sizeBytes;
  }
  // Downloads for another model are removed before the installation needs their space.
  const downloads = await readdir(staging, { recursive: true }).catch(() => []);
  for (const name of downloads) sum += await sizeOf(path.join(staging, name));
  return sum;
}

async function readFileSystem(directory: string) {
  const existing = await resolveInstallVolumeDirectory(directory);
  const { bavail, bsize } = await statfs(existing, { bigint: true });
  if (process.platform !== 'win32') return { bavail, bsize };
  return { bavail, bsize, type: await readInstallVolumeFileSystem(directory) };
}
