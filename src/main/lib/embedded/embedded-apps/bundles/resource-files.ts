import { mkdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError } from '#shared/errors.ts';
import { withoutQuery } from '../bridge/bridge-calls.ts';
import { embeddedAppsDirectory } from './app-storage.ts';

/**
 * Copies a file out of an application's bundle, so that it stays when the bundle is updated. Both arguments come from a
 * page: the address may name only a file in the bundles, and of the name only the last part counts.
 */
export async function saveEmbeddedAppResourceFileFromUrl(
  name: string,
  fileUrl: string,
  directory = embeddedAppsDirectory(),
): Promise<{ filePath: string }> {
  const bundles = path.join(directory, 'bundles');
  const source = toPath(fileUrl);
  if (!isPathInside(bundles, source)) throw escapes(fileUrl);
  // A link in the bundle must not lead out of it either.
  const file = await realpath(source);
  if (!isPathInside(await realpath(bundles), file)) throw escapes(fileUrl);
  const content = await readFile(file);
  const folder = path.join(directory, 'files', sha256Hex(content).slice(0, 32));
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const baseName = path.basename(name.replaceAll('\\', '/'));
  const filePath = path.join(folder, /^\.*$/.test(baseName) ? 'file' : baseName);
  await writeFileAtomic(filePath, content);
  return { filePath };
}

function toPath(fileUrl: string): string {
  try {
    return path.resolve(fileURLToPath(fileUrl));
  } catch {
    throw new CodedError('RESOURCE_URL_INVALID', {
      message: `Invalid file url: ${withoutQuery(fileUrl)}`,
    });
  }
}

function escapes(fileUrl: string): CodedError {
  const message = `Resource url escapes embedded app bundle root: ${withoutQuery(fileUrl)}`;
  return new CodedError('RESOURCE_URL_INVALID', { message });
}
