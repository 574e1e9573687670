import { realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';

export const WORKER_ENTRY_ENV_KEY = 'NK_APP_ELECTRON_WORKER_ENTRY';

/** Runs this process as a worker of the application platform. Refuses any script but the packaged one. */
export async function launchWorkerEntry(
  environment = process.env,
  resourcesPath = path.join(applicationDirectory(), 'resources'),
): Promise<void> {
  const requested = environment[WORKER_ENTRY_ENV_KEY]?.trim() ?? '';
  if (!path.isAbsolute(requested)) {
    throw new TypeError(`${WORKER_ENTRY_ENV_KEY} must be an absolute path`);
  }
  const entry = resolveFile(requested);
  if (!entry) throw new Error(`${WORKER_ENTRY_ENV_KEY} cannot be resolved to a file`);
  const bundled = resolveFile(path.join(resourcesPath, 'workers/uvt/uvt-worker-bootstrap.mjs'));
  if (!bundled) throw new Error('Bundled UVT Worker entry is unavailable');
  if (entry !== bundled) {
    throw new Error(`${WORKER_ENTRY_ENV_KEY} does not match the bundled UVT Worker entry`);
  }
  // Otherwise every process that the worker starts would become a worker too.
  delete environment[WORKER_ENTRY_ENV_KEY];
  await import(pathToFileURL(entry).href);
}

function resolveFile(file: string): string | undefined {
  try {
    const resolved = realpathSync.native(file);
    return statSync(resolved).isFile() ? resolved : undefined;
  } catch {
    return undefined;
  }
}
