import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { resolveInstallRoot } from './artifact-paths.ts';
import { refuse } from './failures.ts';
import { hasExactMarkerFile, lstatIfPresent, ownerMarker } from './verification.ts';

/** Creates the install root, or takes over an empty one. Throws if it holds files of others. */
export async function ensureOwnedRoot(directory: string): Promise<void> {
  const root = resolveInstallRoot(directory);
  const found = await lstatIfPresent(root);
  if (found && !found.isDirectory()) {
    throw refuse('Local inference install root must be a regular directory');
  }
  await mkdir(root, { recursive: true });
  const marker = path.join(root, ownerMarker.name);
  const text = await readFile(marker, 'utf8').catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  });
  if (text === ownerMarker.text) return;
  if (text !== '') throw refuse('Local inference install root has an invalid owner marker');
  const entries = await readdir(root);
  // A crash can leave an empty marker behind.
  if (entries.some((name) => name !== ownerMarker.name)) {
    throw refuse('Local inference install root is not empty and has no owner marker');
  }
  await rm(marker, { force: true });
  await writeFile(marker, ownerMarker.text, { flag: 'wx', mode: 0o600, flush: true });
}

/** Deletes the install root. Throws if the directory is not the installer's own. */
export async function removeOwnedRoot(root: string): Promise<void> {
  const found = await lstatIfPresent(root);
  if (!found) return;
  if (!found.isDirectory()) throw refuse('Refusing to remove an unowned local inference path');
  if (!(await hasExactMarkerFile(root))) {
    throw refuse('Refusing to remove an unowned local inference directory');
  }
  // The marker goes last, so that an interrupted removal can be repeated.
  for (const name of await readdir(root)) {
    if (name !== ownerMarker.name) await removeTree(path.join(root, name));
  }
  await removeTree(root);
}

export async function removeTree(target: string): Promise<void> {
  await rm(target, { recursive: true, force: true, maxRetries: 3 });
}
