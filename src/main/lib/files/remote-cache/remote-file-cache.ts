import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { attachedDownloads } from '#main/lib/data/workspaces/managed-uploads.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { cutText } from '#shared/cut-text.ts';
import type { RemoteFileRequest } from '#shared/files/file-actions.ts';
import { makeReadOnly, markAsUsed, removeUnusedCopies } from './viewed-copies.ts';

interface Deps {
  /** Returns the current identity's cache directory. */
  directory: () => string;
  fetch: (url: string, init: { signal: AbortSignal }) => Promise<Response>;
}

interface CachedFileRequest extends RemoteFileRequest {
  /** The digest that the content must have. */
  sha256?: string;
}

const metadataSchema = z.object({
  contentType: z.string().optional().catch(undefined),
  sizeBytes: z.number().optional().catch(undefined),
});

type Metadata = z.infer<typeof metadataSchema>;

const maxBytes = 512 * 1024 * 1024;
const timeoutMs = 10 * 60_000;
/** File systems allow 255 bytes, of which the number of a copy takes some. A Chinese character has three. */
const maxNameBytes = 240;
const maxStemLength = 60;

/**
 * Keeps local copies of remote files, for a month without use. With a key, the copy is shared and only for viewing: nobody
 * can change it, and the key must change when the content does. Without one, the caller gets a copy of its own for a
 * message, which moves to the task's uploads when the message is sent.
 */
export class RemoteFileCache {
  readonly #deps: Deps;
  readonly #downloads = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async cacheRemoteFile(
    request: CachedFileRequest,
  ): Promise<{ filePath: string; fileName: string }> {
    const fileName = sanitizeRemoteFileName(request.fileName, request.url);
    const root = this.#deps.directory();
    await mkdir(root, { recursive: true, mode: 0o700 });
    const isShared = request.cacheKey !== undefined;
    const folder = await resolveInside(
      root,
      isShared ? 'viewed' : path.basename(attachedDownloads),
    );
    if (!isShared) {
      const filePath = await this.#download(request, path.join(folder, randomUUID()), fileName);
      await removeUnusedCopies(folder);
      return { filePath, fileName };
    }
    const entry = path.join(folder, sha256Hex(JSON.stringify([request.cacheKey, fileName])));
    const filePath = path.join(entry, fileName);
    await this.#downloads.run(entry, async () => {
      await markAsUsed(entry, metadataPathOf(entry));
      const { sizeBytes } = await readRemoteFileCacheMetadata(entry, true);
      const stats = await lstat(filePath).catch(() => undefined);
      if (!stats?.isFile() || stats.size !== sizeBytes)
        await this.#download(request, entry, fileName);
    });
    await removeUnusedCopies(folder);
    return { filePath, fileName };
  }

  async #download(
    { url, cacheKey, sha256 }: CachedFileRequest,
    entry: string,
    fileName: string,
  ): Promise<string> {
    const response = await this.#deps.fetch(url, { signal: AbortSignal.timeout(timeoutMs) });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(`Failed to download the remote file: HTTP ${response.status}`);
    }
    await rm(entry, { recursive: true, force: true });
    await mkdir(entry, { recursive: true });
    const filePath = path.join(entry, fileName);
    const temporary = path.join(entry, randomUUID());
    await downloadToFile(response, temporary, { maxBytes, sha256 });
    await renameWithRetry(temporary, filePath);
    if (cacheKey === undefined) return filePath;
    await makeReadOnly(filePath);
    const contentType = response.headers.get('content-type') ?? undefined;
    await writeRemoteFileCacheMetadata(
      entry,
      { contentType, sizeBytes: (await stat(filePath)).size },
      true,
    );
    return filePath;
  }
}

/** Returns a name that every file system accepts, with the URL's extension if it has none. */
export function sanitizeRemoteFileName(preferredName: string, url: string): string {
  const clean = (name: string): string =>
    name
      .replaceAll(/[/\\:*?"<>|\p{Cc}]/gu, '_')
      .replaceAll(/\s+/g, ' ')
      .trim();
  const urlName = clean(decodeIfValid(path.posix.basename(new URL(url).pathname)));
  const chosen = clean(preferredName.trim()) || urlName;
  const name = /^\.{0,2}$/.test(chosen) ? 'source' : chosen;
  const complete = path.extname(name) ? name : name + path.extname(urlName);
  if (Buffer.byteLength(complete) <= maxNameBytes) return complete;
  const { name: stem, ext } = path.parse(complete);
  return cutText(stem, maxStemLength) + cutText(ext, 20);
}

function decodeIfValid(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Returns empty metadata on any problem. With `strict`, a link of either kind is one. */
async function readRemoteFileCacheMetadata(entry: string, strict: boolean): Promise<Metadata> {
  try {
    const stats = await lstat(metadataPathOf(entry));
    if (strict && (!stats.isFile() || stats.nlink !== 1)) return {};
    return metadataSchema.parse(JSON.parse(await readFile(metadataPathOf(entry), 'utf8')));
  } catch {
    return {};
  }
}

/** With `strict`, the file is replaced, so that a link in its place is not followed. */
function writeRemoteFileCacheMetadata(
  entry: string,
  metadata: Metadata,
  strict: boolean,
): Promise<void> {
  return (strict ? writeFileAtomic : writeFile)(metadataPathOf(entry), JSON.stringify(metadata));
}

function metadataPathOf(entry: string): string {
  return `${entry}.json`;
}

let cache: RemoteFileCache | undefined;

export function getRemoteFileCache(): RemoteFileCache {
  cache ??= new RemoteFileCache({
    // Pages may load files from the identity's workspace.
    directory: () => path.join(getChatWorkspacePath(), path.dirname(attachedDownloads)),
    fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
  });
  return cache;
}
