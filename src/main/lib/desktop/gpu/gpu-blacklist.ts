import { windowsGpuBlacklist } from '#shared/profile/manifest/windows-gpu-blacklist.ts';
import { isRecord } from '#shared/json.ts';

export interface GraphicsAdapter {
  vendorId: number;
  deviceId: number;
}

/** The `gpuCompatibility` section of the product profile. */
export interface GpuCompatibilityPolicy {
  localConfigFileName?: string;
  /** Replaces the packaged rules. */
  blacklist?: unknown;
}

export const DEFAULT_GPU_CONFIG_FILE_NAME = 'gpu-config.json';
export const GPU_BLACKLIST_REVISION = windowsGpuBlacklist.revision;
const maxRules = 1024;

/** Parses four hex digits, such as "0x8A53" or "8a53". Returns null for anything else and for zero. */
export function parseDeviceId(value: unknown): number | null {
  if (typeof value !== 'string' || !/^(0x)?[0-9a-f]{4}$/i.test(value)) return null;
  return Number.parseInt(value.slice(-4), 16) || null;
}

/** Returns the rules sorted and without duplicates, or null if any rule is invalid. */
export function parseGpuBlacklist(value: unknown): GraphicsAdapter[] | null {
  if (!Array.isArray(value) || value.length > maxRules) return null;
  const rules = new Map<number, GraphicsAdapter>();
  for (const rule of value as unknown[]) {
    if (!isRecord(rule)) return null;
    const vendorId = parseDeviceId(rule.vendorId);
    const deviceId = parseDeviceId(rule.deviceId);
    if (!vendorId || !deviceId) return null;
    rules.set(vendorId * 0x10000 + deviceId, { vendorId, deviceId });
  }
  return Array.from(rules)
    .toSorted(([one], [other]) => one - other)
    .map(([, rule]) => rule);
}

export function matchGpuBlacklist(
  rules: readonly GraphicsAdapter[],
  adapters: readonly GraphicsAdapter[],
): GraphicsAdapter | undefined {
  return rules.find((rule) =>
    adapters.some(
      ({ vendorId, deviceId }) => vendorId === rule.vendorId && deviceId === rule.deviceId,
    ),
  );
}

export function resolveGpuCompatibility(policy: GpuCompatibilityPolicy | undefined): {
  localConfigFileName: string;
  blacklist: GraphicsAdapter[];
} {
  const { localConfigFileName = '', blacklist } = policy ?? {};
  const isFileName = /^[a-z0-9][a-z0-9._-]{0,63}\.json$/i.test(localConfigFileName);
  return {
    localConfigFileName: isFileName ? localConfigFileName : DEFAULT_GPU_CONFIG_FILE_NAME,
    blacklist: parseGpuBlacklist(blacklist) ?? parseGpuBlacklist(windowsGpuBlacklist.rules) ?? [],
  };
}
