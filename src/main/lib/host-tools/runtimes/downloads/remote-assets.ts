import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { Readable } from 'node:stream';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorMessage } from '#shared/errors.ts';

const SCHEME_PREFIX = 'remote-asset://';

interface OfflineAsset {
  statusCode: 200;
  headers: { 'content-length': string };
  stream: Readable;
}

/** Returns the directory in which an offline installation ships what others download. */
function getRemoteAssetsDir(): string {
  return path.join(applicationDirectory(), 'resources', 'remote-assets');
}

export function isRemoteAssetUrl(url: string): boolean {
  return url.startsWith(SCHEME_PREFIX);
}

/** Returns the file that an offline asset URL names, or undefined if it is not below the asset directory. */
function resolveRemoteAssetPath(url: string, directory: string): string | undefined {
  if (!isRemoteAssetUrl(url)) return undefined;
  const name = decode(url.slice(SCHEME_PREFIX.length).split(/[?#]/, 1)[0] ?? '');
  if (!name || name.includes('\0')) return undefined;
  const file = path.resolve(directory, name);
  return file !== path.resolve(directory) && isPathInside(directory, file) ? file : undefined;
}

export async function openRemoteAssetForDownload(
  url: string,
  directory = getRemoteAssetsDir(),
): Promise<OfflineAsset> {
  const file = resolveRemoteAssetPath(url, directory);
  if (!file) throw new Error(`非法的离线资源 URL: ${url}`);
  return openAsset(file).catch((cause: unknown) => {
    throw new Error(`离线资源不存在: ${url} (${errorMessage(cause)})`, { cause });
  });
}

/** Works like `fetch`, but answers offline asset URLs from the disk. */
export async function fetchLocalAwareAsset(
  url: string,
  init?: RequestInit,
  directory = getRemoteAssetsDir(),
): Promise<Response> {
  if (!isRemoteAssetUrl(url)) return fetch(url, init);
  const file = resolveRemoteAssetPath(url, directory);
  if (!file) return new Response(`非法的离线资源 URL: ${url}`, { status: 400 });
  const asset = await openAsset(file).catch(() => undefined);
  if (!asset) return new Response(`离线资源不存在: ${url}`, { status: 404 });
  const headers = { ...asset.headers, 'content-type': 'application/octet-stream' };
  return new Response(Readable.toWeb(asset.stream) as ReadableStream, { headers });
}

/** Answers a page's request for an offline asset. */
export async function serveRemoteAsset({ url }: { url: string }): Promise<Response> {
  const response = await fetchLocalAwareAsset(url.startsWith(SCHEME_PREFIX) ? url : SCHEME_PREFIX);
  if (response.ok) return response;
  const { status } = response;
  const message =
    status === 404 ? 'Remote asset not found' : 'Rejected invalid remote-asset request';
  createCategoryLogger('RemoteAsset').warn(message, { url });
  return new Response(status === 404 ? 'Not Found' : 'Bad Request', { status });
}

async function openAsset(file: string): Promise<OfflineAsset> {
  const stats = await stat(file);
  if (!stats.isFile()) throw new Error('Not a file');
  const headers = { 'content-length': String(stats.size) };
  return { statusCode: 200, headers, stream: createReadStream(file) };
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
