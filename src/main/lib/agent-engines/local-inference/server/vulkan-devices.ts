import { isAbsoluteLocalPath, normalizeRuntimePathEntries } from './launch-environment.ts';
import type { SpawnProgram } from './llama-runtime.ts';
import { runLlamaTool } from './llama-tool.ts';

/** A graphics card as the installed runtime sees it. */
export interface VulkanDeviceInfo {
  /** "Vulkan" and the ordinal, by which the server's arguments name the card. */
  runtimeId: string;
  ordinal: number;
  name: string;
  totalMemoryMiB: number;
  freeMemoryMiB: number;
}

const header = 'Available devices:';
const devicePattern = /^\s*Vulkan(\d+): (.+) \((\d+) MiB, (\d+) MiB free\)\s*$/;
const maxOutputBytes = 65_536;
const maxNameLength = 256;
const probeTimeoutMs = 30_000;

/** Asks the installed runtime for its graphics cards, in the order of their ordinals. */
export async function probeVulkanDevices(
  runtimePath: string,
  launch: { environment: Readonly<Record<string, string | undefined>>; signal?: AbortSignal },
  options: {
    pathEntries?: readonly string[];
    spawn?: SpawnProgram | undefined;
    /** For a runtime that is made for Intel's cards. */
    intelGpuOnly?: boolean;
  } = {},
): Promise<readonly VulkanDeviceInfo[]> {
  if (!isAbsoluteLocalPath(runtimePath)) {
    throw new Error('Vulkan device probe requires an absolute Windows runtime path');
  }
  normalizeRuntimePathEntries(options.pathEntries ?? []);
  const output = await runLlamaTool(runtimePath, ['--list-devices'], {
    ...launch,
    timeoutMs: probeTimeoutMs,
    spawn: options.spawn,
  });
  const listings = [output.stdout, output.stderr].filter((text) =>
    toLines(text).some((line) => line.trim() === header),
  );
  const [listing] = listings;
  if (listing === undefined || listings.length > 1) {
    throw new Error('Vulkan device probe must report its device list on exactly one stream');
  }
  const devices = parseVulkanDeviceListing(listing);
  if (options.intelGpuOnly !== true) return devices;
  const intelDevices = devices.filter(({ name }) => /\bintel\b/i.test(name));
  if (intelDevices.length > 0) return Object.freeze(intelDevices);
  throw new Error('Intel GPU missing from Vulkan runtime device list');
}

/** Returns the listed devices by their ordinals. Throws if there is none, or anything else in the list. */
export function parseVulkanDeviceListing(output: string): readonly VulkanDeviceInfo[] {
  if (Buffer.byteLength(output) > maxOutputBytes) {
    throw new Error('Vulkan device probe output exceeded 65536 bytes');
  }
  const lines = toLines(output);
  const isHeader = (line: string): boolean => line.trim() === header;
  if (lines.filter(isHeader).length !== 1) {
    throw new Error('Vulkan device probe output must contain exactly one device header');
  }
  const devices = lines
    .slice(lines.findIndex(isHeader) + 1)
    .filter((line) => line.trim() !== '')
    .map(parseDeviceLine);
  if (devices.length === 0) throw new Error('Vulkan device probe did not report any devices');
  assertDistinctOrdinals(devices);
  return Object.freeze(devices.toSorted((one, other) => one.ordinal - other.ordinal));
}

/** Returns the devices with the one that suits a model best first. */
export function orderVulkanDevices(
  devices: readonly VulkanDeviceInfo[],
): readonly VulkanDeviceInfo[] {
  if (devices.length === 0) throw new Error('Vulkan device selection requires at least one device');
  const checked = devices.map(checkDevice);
  assertDistinctOrdinals(checked);
  return Object.freeze(
    checked.toSorted(
      (one, other) =>
        other.totalMemoryMiB - one.totalMemoryMiB ||
        preferenceScore(other) - preferenceScore(one) ||
        one.ordinal - other.ordinal,
    ),
  );
}

function toLines(text: string): string[] {
  return text.split(/\r\n|\r|\n/);
}

function parseDeviceLine(line: string): VulkanDeviceInfo {
  const [, ordinal, name = '', total, free] = devicePattern.exec(line) ?? [];
  if (ordinal === undefined) {
    throw new Error('Vulkan device probe output contains an invalid device line');
  }
  return checkDevice({
    runtimeId: `Vulkan${ordinal}`,
    ordinal: Number(ordinal),
    name: name.trim(),
    totalMemoryMiB: Number(total),
    freeMemoryMiB: Number(free),
  });
}

function checkDevice(device: VulkanDeviceInfo): VulkanDeviceInfo {
  const { runtimeId, ordinal, name, totalMemoryMiB, freeMemoryMiB } = device;
  // "Vulkan00" would be another name for the first device.
  if (!isCount(ordinal) || runtimeId !== `Vulkan${ordinal}`) {
    throw new Error('Vulkan device ordinal is invalid');
  }
  // oxlint-disable-next-line no-control-regex
  if (name === '' || name.length > maxNameLength || /[\0-\x1f\x7f]/.test(name)) {
    throw new Error('Vulkan device name is invalid');
  }
  if (!isCount(totalMemoryMiB) || totalMemoryMiB === 0) {
    throw new Error('Vulkan device total memory is invalid');
  }
  if (!isCount(freeMemoryMiB)) throw new Error('Vulkan device free memory is invalid');
  return Object.freeze({ ...device });
}

function isCount(value: number): boolean {
  return Number.isSafeInteger(value) && value >= 0;
}

function assertDistinctOrdinals(devices: readonly VulkanDeviceInfo[]): void {
  const seen = new Set<number>();
  for (const { ordinal } of devices) {
    if (seen.has(ordinal)) throw new Error(`Vulkan device ordinal is duplicated: ${ordinal}`);
    seen.add(ordinal);
  }
}

/** Cards with memory of their own are faster than graphics that share the computer's memory. */
function preferenceScore({ name }: VulkanDeviceInfo): number {
  if (/llvmpipe|software|basic render/i.test(name)) return 0;
  return /nvidia|geforce|\brtx\b|quadro|radeon (?:rx|pro)|\barc\b/i.test(name) ? 2 : 1;
}
