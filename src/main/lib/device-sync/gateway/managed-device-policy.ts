import path from 'node:path';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

type CapabilityState = 'released' | 'disabled' | 'invalid' | 'unsupported-version';

/** Returns what an administrator's policy document says about each capability. */
export function parseDevicePolicies(
  document: unknown,
  capabilities: readonly string[],
): Map<string, CapabilityState> {
  return new Map(capabilities.map((name) => [name, parseCapability(document, name)]));
}

function parseCapability(document: unknown, name: string): CapabilityState {
  if (!isRecord(document)) return 'invalid';
  if (document.schemaVersion !== 1) return 'unsupported-version';
  if (!Object.hasOwn(document, name)) return 'released';
  const policy = document[name];
  if (!isRecord(policy)) return 'invalid';
  const { disable = false } = policy;
  if (typeof disable !== 'boolean') return 'invalid';
  return disable ? 'disabled' : 'released';
}

/** Returns where administrators put the policy of a managed computer. Only they can write there. */
export function devicePolicyFile(
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  const name = 'device-policy.json';
  if (platform === 'win32')
    return path.win32.join(environment.ProgramData ?? 'C:\\ProgramData', 'NuvikWork', name);
  if (platform === 'darwin') return `/Library/Application Support/NuvikWork/${name}`;
  return `/etc/nuvikwork/${name}`;
}

/** Returns whether the computer's policy forbids the capability. A policy that cannot be read does. */
export function isDisabledOnDevice(capability: string, file = devicePolicyFile()): boolean {
  let text: string;
  try {
    text = readBoundedFileSync(file).toString('utf8');
  } catch (error) {
    return errorCode(error) !== 'ENOENT';
  }
  return parseDevicePolicies(parseJson(text), [capability]).get(capability) !== 'released';
}
