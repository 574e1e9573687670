import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRemoteAssetUrl, openRemoteAssetForDownload } from './remote-assets.ts';

const progressChannel = 'download:progress';
const progressIntervalMs = 100;
const zipLimits = { maxEntries: 200_000, maxBytes: 64 * 1024 ** 3 };

export interface DownloadProgress {
  downloadId: string;
  downloaded: number;
  /** The size in bytes, or 0 if it is unknown. */
  total: number;
  percent: number;
  /** Bytes per second since the previous event. */
  speed: number;
  status: 'downloading' | 'decompressing';
}

export interface DownloadOptions {
  downloadId?: string;
  /** Keeps progress events from the windows. */
  silent?: boolean;
  /** Keeps the URL out of the log. */
  privateUrl?: boolean;
  maxBytes?: number;
  /** Limits the whole transfer, in milliseconds. */
  timeout?: number;
  expectedMd5?: string;
  expectedSha256?: string;
  /** These two tell the log which feature downloads what. */
  scene?: string;
  resource?: string;
  onProgress?: (progress: DownloadProgress) => void;
}

export interface DownloadResult {
  success: boolean;
  error?: string;
  bytesDownloaded: number;
}

type ListWindows = () => { send(channel: string, payload: DownloadProgress): void }[];

interface Source {
  total: number;
  chunks: AsyncIterable<Uint8Array>;
}

/** Downloads large files from the network or the offline asset store. */
export class DownloadManager {
  readonly #deps: { log: CategoryLogger; assetsDirectory?: string };
  readonly #running = new Map<string, AbortController>();
  #listWindows: ListWindows = () => [];

  constructor(deps: { log: CategoryLogger; assetsDirectory?: string }) {
    this.#deps = deps;
  }

  init(listWindows: ListWindows): void {
    this.#listWindows = listWindows;
  }

  /** Never rejects. The destination appears only once it is complete and has the expected digests. */
  async download(
    url: string,
    destination: string,
    options: DownloadOptions = {},
  ): Promise<DownloadResult> {
    const { downloadId = randomUUID(), timeout, scene, resource, privateUrl } = options;
    if (this.#running.has(downloadId)) {
      return { success: false, error: 'Download already in progress', bytesDownloaded: 0 };
    }
    const cancellation = new AbortController();
    this.#running.set(downloadId, cancellation);
    const signal = AbortSignal.any([
      cancellation.signal,
      ...(timeout ? [AbortSignal.timeout(timeout)] : []),
    ]);
    const partial = `${destination}.${randomUUID()}.part`;
    const received = { bytes: 0 };
    try {
      await mkdir(path.dirname(destination), { recursive: true });
      const source = await this.#open(url, signal);
      const chunks = this.#meter(source, received, { ...options, downloadId });
      await pipeline(chunks, createWriteStream(partial, { flags: 'wx' }), { signal });
      await renameWithRetry(partial, destination);
      return { success: true, bytesDownloaded: received.bytes };
    } catch (cause) {
      await rm(partial, { force: true }).catch(() => {});
      const stopped = cancellation.signal.aborted ? 'Download cancelled' : 'Download timed out';
      const error = signal.aborted ? stopped : errorMessage(cause);
      const fields = privateUrl ? { error: error.replaceAll(url, '<url>') } : { error, url };
      this.#deps.log.warn('Failed to download a file', { downloadId, scene, resource, ...fields });
      return { success: false, error, bytesDownloaded: received.bytes };
    } finally {
      this.#running.delete(downloadId);
    }
  }

  cancel(downloadId: string): void {
    this.#running.get(downloadId)?.abort();
  }

  /** With a `downloadId`, the windows learn that this download is now being decompressed. */
  async decompressZstdFile(
    source: string,
    destination: string,
    downloadId?: string,
  ): Promise<void> {
    if (downloadId) {
      this.#report(
        { downloadId, downloaded: 0, total: 0, percent: 0, speed: 0, status: 'decompressing' },
        {},
      );
    }
    const { decompressZstd } = await import('./zstd.ts');
    await decompressZstd(source, destination);
    this.#deps.log.info('Zstd file decompressed', { source, destination });
  }

  /** Unpacks in this process, because a shell would expand "$" in the user's name. Existing files are refused. */
  async extractZip(archive: string, destinationDirectory: string): Promise<void> {
    const { unpackZip } = await import('#main/lib/system/unpack.ts');
    await unpackZip(archive, destinationDirectory, zipLimits);
  }

  async #open(url: string, signal: AbortSignal): Promise<Source> {
    if (!isRemoteAssetUrl(url)) return fetchSource(new URL(url).href, signal);
    const { headers, stream } = await openRemoteAssetForDownload(url, this.#deps.assetsDirectory);
    return { total: Number(headers['content-length']), chunks: stream };
  }

  async *#meter(
    { total, chunks }: Source,
    received: { bytes: number },
    options: DownloadOptions & { downloadId: string },
  ): AsyncGenerator<Uint8Array> {
    const { downloadId, maxBytes = Infinity } = options;
    const checks = Object.entries({
      md5: options.expectedMd5,
      sha256: options.expectedSha256,
    }).flatMap(([name, expected]) => (expected ? { name, expected, hash: createHash(name) } : []));
    let last = { time: performance.now(), bytes: 0 };
    const report = (): void => {
      const now = { time: performance.now(), bytes: received.bytes };
      const speed = ((now.bytes - last.bytes) * 1000) / Math.max(1, now.time - last.time);
      const percent = total > 0 ? Math.round((now.bytes / total) * 100) : 0;
      last = now;
      this.#report(
        { downloadId, downloaded: now.bytes, total, percent, speed, status: 'downloading' },
        options,
      );
    };
    for await (const chunk of chunks) {
      received.bytes += chunk.length;
      if (received.bytes > maxBytes) throw new Error('Download exceeds size limit');
      for (const { hash } of checks) hash.update(chunk);
      if (performance.now() - last.time >= progressIntervalMs) report();
      yield chunk;
    }
    const failed = checks.find(
      ({ hash, expected }) => hash.digest('hex') !== expected.toLowerCase(),
    );
    if (failed) throw new Error(`${failed.name.toUpperCase()} mismatch`);
    report();
  }

  #report(progress: DownloadProgress, { silent, onProgress }: DownloadOptions): void {
    onProgress?.(progress);
    if (!silent) for (const window of this.#listWindows()) window.send(progressChannel, progress);
  }
}

async function fetchSource(url: string, signal: AbortSignal): Promise<Source> {
  let isEncrypted = false;
  const { ok, status, headers, body } = await followRedirects(url, async (address) => {
    if (isEncrypted && !address.startsWith('https:')) throw new Error('Insecure redirect');
    isEncrypted = address.startsWith('https:');
    return fetch(address, { redirect: 'manual', signal });
  });
  if (ok && body) return { total: Number(headers.get('content-length')) || 0, chunks: body };
  await body?.cancel();
  throw new Error(`Download failed: HTTP ${status}`);
}

export const downloadManager = new DownloadManager({ log: createCategoryLogger('Download') });
