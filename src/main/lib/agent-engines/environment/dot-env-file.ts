import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { parseEnvContent } from '#main/lib/config/device-environment/parse-environment.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { errorCode } from '#shared/errors.ts';

const maxBytes = 65_536;

/** Reads the device's `.env` file without blocking. A missing file has no variables; an oversized one throws. */
export async function loadDovriDotEnvAsync(
  file = getDeviceDataPath('.env'),
): Promise<Readonly<Record<string, string>>> {
  try {
    // `end` is inclusive, so one byte more than the limit is read.
    const bytes = await buffer(createReadStream(file, { end: maxBytes }));
    if (bytes.length > maxBytes) throw new Error('telemetry_environment_limit');
    return parseEnvContent(bytes.toString());
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {};
    throw error;
  }
}
