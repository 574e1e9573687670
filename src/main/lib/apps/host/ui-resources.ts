import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { AppStructureError } from '#shared/apps/structure.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';
import { defaultPackageLimits, MAX_UI_FILE_BYTES } from '../constants.ts';
import { canonicalizeEntryPath } from '../packages/archive/entry-paths.ts';

/** Returns the real path of the folder that holds an application's views. No part of it may be a link. */
export async function resolveUiRoot(packageRoot: string, relative: string): Promise<string> {
  let directory = packageRoot;
  for (const segment of relative.split('/')) {
    directory = path.join(directory, segment);
    const stats = await lstat(directory).catch(() => undefined);
    if (stats?.isSymbolicLink()) {
      throw new AppStructureError('Desk Component uiRoot must not contain symbolic links');
    }
    if (!stats?.isDirectory()) {
      throw new AppStructureError('Desk Component uiRoot must be a plain directory');
    }
  }
  const root = await realpath(directory);
  if (isPathInside(packageRoot, root)) return root;
  throw new AppStructureError('Desk Component uiRoot escapes packageRoot');
}

/** Returns the real path of a file that a view may read. The name says in errors what was asked for. */
export async function resolveUiResourcePath(
  uiRoot: string,
  relativePath: string,
  name = relativePath,
  maxBytes = MAX_UI_FILE_BYTES,
): Promise<string> {
  const segments = canonicalizeEntryPath(relativePath, defaultPackageLimits).split('/');
  let file = uiRoot;
  for (const [index, segment] of segments.entries()) {
    file = path.join(file, segment);
    const stats = await lstat(file).catch(() => undefined);
    if (stats?.isSymbolicLink()) {
      throw resourceError('path must not contain symbolic links', name);
    }
    const isLast = index === segments.length - 1;
    if (!stats || (!isLast && !stats.isDirectory())) throw resourceError('is not found', name);
    if (!isLast) continue;
    if (!stats.isFile()) throw resourceError('must be a plain file', name);
    if (stats.size > maxBytes) throw resourceError('is too large', name);
  }
  const realFile = await realpath(file);
  if (isPathInside(uiRoot, realFile)) return realFile;
  throw new AppStructureError('Desk Component UI resource escapes uiRoot');
}

/** Reads a resolved file. It is bounded again, because it may have grown since. */
export async function readUiResource(
  file: string,
  name: string,
  maxBytes = MAX_UI_FILE_BYTES,
): Promise<Buffer> {
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const { size } = await handle.stat();
    if (size > maxBytes) throw resourceError('is too large', name);
    const content = await handle.readFile();
    if (content.length > maxBytes) throw resourceError('is too large', name);
    return content;
  } finally {
    await handle.close();
  }
}

export function resourceError(problem: string, name: string): AppStructureError {
  return new AppStructureError(`Desk Component UI resource ${problem}: ${name}`);
}

/** Returns the path that a resource of this server has below its UI root. */
export function parseUiResourceUriPath(uri: string, serverName: string): string {
  const url = URL.parse(uri);
  if (!url || !isUrlOfServer(url, serverName)) throw resourceError('is not found', uri);
  const pathname = decodePercent(url.pathname);
  if (pathname === undefined) {
    throw new AppStructureError('Desk Component UI resource URI contains invalid encoding');
  }
  if (!pathname.startsWith('/')) {
    const message = 'Desk Component UI resource URI must include an absolute URI path';
    throw new AppStructureError(message);
  }
  return canonicalizeEntryPath(pathname.slice(1), defaultPackageLimits);
}

function isUrlOfServer(url: URL, serverName: string): boolean {
  const { protocol, host, username, password, port } = url;
  const expected = URL.parse(`ui://${encodeURIComponent(serverName)}`)?.host;
  return protocol === 'ui:' && host === expected && !username && !password && !port;
}
