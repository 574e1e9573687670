import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { DeploymentEnvironment } from '#shared/profile/deployments.ts';
import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import { DEVELOPMENT_MAIN_ORIGIN_ENV } from '../endpoints/service-endpoints.ts';
import { getDeviceEnvironment } from './device-environment.ts';

export interface DeviceFile {
  path: string;
  /** Drops the cached copy of the file. */
  invalidate: () => void;
}

interface SavedChange {
  values: Map<string, string>;
  rollback: () => Promise<void>;
}

/** Stores the deployment in the device's `.env` file. Throws before writing if the origin is invalid. */
export async function saveDeviceDeploymentEnvironment(
  environment: DeploymentEnvironment,
  developmentOrigin = '',
  file: DeviceFile = {
    path: getDeviceDataPath('.env'),
    invalidate: getDeviceEnvironment().invalidate,
  },
): Promise<SavedChange> {
  const values = new Map<string, string>([['DOVRI_ENV', environment]]);
  if (environment === 'dev') {
    values.set(DEVELOPMENT_MAIN_ORIGIN_ENV, normalizeNuvikWorkBaseUrl(developmentOrigin.trim()));
  }
  const old = await readExisting(file.path);
  const content = assignVariables(old?.content ?? '', values);
  if (content === old?.content) return { values, async rollback() {} };

  const replace = async (next: string | undefined): Promise<void> => {
    if (next === undefined) await rm(file.path, { force: true });
    else await writeFileAtomic(file.path, next, { mode: old?.mode });
    file.invalidate();
  };
  await mkdir(path.dirname(file.path), { recursive: true, mode: 0o700 });
  await replace(content);
  return { values, rollback: () => replace(old?.content) };
}

async function readExisting(file: string): Promise<{ content: string; mode: number } | undefined> {
  try {
    return { content: await readFile(file, 'utf8'), mode: (await stat(file)).mode & 0o777 };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Rewrites the first assignment of each variable, drops its later ones and appends the missing ones. */
function assignVariables(content: string, values: ReadonlyMap<string, string>): string {
  const newline = content.includes('\r\n') ? '\r\n' : '\n';
  const missing = new Map(values);
  const lines = content.split(/\r?\n/).flatMap((line) => {
    const name = /^\s*(?:export\s+)?(\w+)\s*=/.exec(line)?.[1];
    if (name === undefined || !values.has(name)) return [line];
    return missing.delete(name) ? [`${name}=${values.get(name)}`] : [];
  });
  const kept = lines.join(newline);
  const added = Array.from(missing, ([name, value]) => `${name}=${value}${newline}`).join('');
  return added && kept && !kept.endsWith('\n') ? kept + newline + added : kept + added;
}
