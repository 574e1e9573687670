import path from 'node:path';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

export type CapabilityState = 'released' | 'disabled' | 'invalid' | 'unsupported-version';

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

/** Returns what the computer's policy says about the capability. One that cannot be read is invalid. */
export function readDevicePolicy(capability: string, file = devicePolicyFile()): CapabilityState {
  let text: string;
  try {
    text = readBoundedFileSync(file).toString('utf8');
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'released' : 'invalid';
  }
  return parseCapability(parseJson(text), capability);
}

/** Returns whether the computer's policy forbids the capability. A policy that cannot be read does. */
export function isDisabledOnDevice(capability: string, file?: string): boolean {
  return readDevicePolicy(capability, file) !== 'released';
}
