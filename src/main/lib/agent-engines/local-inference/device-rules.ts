import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';

/** Says which computers may run a model of their own. */
export type DeviceAccessPolicy = NonNullable<LocalInferenceSettings['deviceAccess']>;
export type DeviceAccessRule = DeviceAccessPolicy['allow'][number];

export interface DeviceFactsRecord {
  architecture: 'x64' | 'arm64';
  manufacturer: string;
  model: string;
  cpuManufacturer?: string;
  cpuName: string;
  /** Is NaN if an ARM64 device does not tell. */
  installedMemoryBytes: number;
}

export interface MatchedDeviceFacts extends DeviceFactsRecord {
  gpuNames?: readonly string[];
  /** For each rule of the policy, whether its registry condition holds. */
  registryMatches?: readonly boolean[];
}

const bytesPerGiB = 1024 ** 3;
const rtxSparkName = /^NVIDIA\s+RTX\s+Spark\s+N[12]X?\s+\(\d+-core\s+Blackwell\s+RTX\s+GPU\)$/i;

/** Returns whether at least one rule of the policy allows the device. */
export function matchDeviceAccessRule(
  policy: DeviceAccessPolicy,
  facts: MatchedDeviceFacts,
): boolean {
  return policy.allow.some(
    ({ device, registry }, index) =>
      (!registry || facts.registryMatches?.[index] === true) && matchesDevice(device, facts),
  );
}

/** Returns whether the facts answer every question that the rules for this architecture ask. */
export function areDeviceFactsCompleteForRules(
  facts: DeviceFactsRecord,
  rules: readonly DeviceAccessRule[],
): boolean {
  return rules
    .map(({ device }) => device)
    .filter(({ architecture }) => !architecture || architecture === facts.architecture)
    .every((device) =>
      fieldsOf(device).every((field) => {
        // The names of the graphics cards are read apart from the facts.
        if (field === 'gpuFamily') return true;
        if (field === 'minimumInstalledMemoryGiB') return isMemorySize(facts.installedMemoryBytes);
        return Boolean(facts[field === 'cpuNamePrefix' ? 'cpuName' : field]?.trim());
      }),
    );
}

function matchesDevice(device: DeviceAccessRule['device'], facts: MatchedDeviceFacts): boolean {
  return fieldsOf(device).every((field) => {
    if (field === 'gpuFamily') {
      return facts.gpuNames?.some((name) => rtxSparkName.test(name.trim())) ?? false;
    }
    if (field === 'minimumInstalledMemoryGiB') {
      const { installedMemoryBytes } = facts;
      const minimum = (device.minimumInstalledMemoryGiB ?? 0) * bytesPerGiB;
      return Number.isSafeInteger(installedMemoryBytes) && installedMemoryBytes >= minimum;
    }
    const expected = device[field]?.toLowerCase() ?? '';
    if (field === 'cpuNamePrefix') return normalize(facts.cpuName).startsWith(expected);
    return normalize(facts[field]) === expected;
  });
}

function fieldsOf(device: DeviceAccessRule['device']) {
  const fields = Object.keys(device) as (keyof DeviceAccessRule['device'])[];
  return fields.filter((field) => device[field] !== undefined);
}

function normalize(fact = ''): string {
  return fact.trim().toLowerCase();
}

export function isMemorySize(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
