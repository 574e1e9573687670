import { inflateRawSync } from 'node:zlib';
import { type AppLaunch, validateAppLaunch } from '#shared/embedded-apps/app-launch.ts';

const MAX_PAYLOAD_BYTES = 64 * 1024;

/** Reads the parameters of a link that opens an installed app. Throws if anything about them is invalid. */
export function parseAppLaunchParameters(parameters: URLSearchParams): AppLaunch {
  const payload = parameters.get('payload');
  if (payload !== null) {
    if (parameters.size > 1) throw new Error('Launch payload cannot be mixed with query fields');
    return validateAppLaunch(decodePayload(payload));
  }
  const record: Record<string, unknown> = Object.fromEntries(parameters);
  for (const field of ['skills', 'viewInput']) {
    const value = record[field];
    if (typeof value === 'string') record[field] = JSON.parse(value);
  }
  return validateAppLaunch(record);
}

function decodePayload(payload: string): unknown {
  const [, encoded] = /^v1\.([\w-]+)$/.exec(payload) ?? [];
  if (!encoded) throw new Error('Invalid launch payload');
  const bytes = Buffer.from(encoded, 'base64url');
  if (bytes.toString('base64url') !== encoded) throw new Error('Invalid base64url');
  const inflated = inflateRawSync(bytes, { maxOutputLength: MAX_PAYLOAD_BYTES });
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(inflated));
}
