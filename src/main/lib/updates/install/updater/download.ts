import { createHash } from 'node:crypto';
import {
  closeSync,
  createReadStream,
  createWriteStream,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  rmSync,
  statSync,
} from 'node:fs';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { writeWhole } from '../../state/flushed-files.ts';
import { isDiskFull, requireDiskSpace } from './disk-space.ts';

export interface Download {
  url: string;
  sha512: string;
  md5?: string;
  /** The exact size, if the update service named it. */
  size?: number;
  maxSize: number;
}

export interface DownloadOptions {
  /** Keeps what a broken download has received. */
  directory: string;
  onProgress: (transferred: number, total: number) => void;
  /** How long the server may send nothing. */
  stallTimeoutMs?: number;
  /** The waits before the further attempts. An attempt that received something starts them anew. */
  retryDelaysMs?: readonly number[];
  fetch?: typeof fetch;
}

/** The server refuses the package, so that another attempt makes no sense. */
class RefusedError extends Error {}

/**
 * Downloads a package and returns its file, which has the stated size and digests. A broken download continues where it
 * ended, also in a later run.
 */
export async function downloadPackage(
  download: Download,
  options: DownloadOptions,
): Promise<string> {
  const { directory } = options;
  const url = new URL(download.url);
  if (!/^[\da-f]{128}$/i.test(download.sha512))
    throw new Error('The package has no sha512 digest, so its integrity cannot be checked');
  const file = path.join(directory, `${download.sha512.slice(0, 32).toLowerCase()}.part`);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // What another package has left is of no use.
  for (const name of readdirSync(directory)) {
    const other = path.join(directory, name);
    if (other !== file) rmSync(other, { recursive: true, force: true });
  }
  const isContinued = url.protocol !== 'file:' && sizeOf(file) > 0;
  if (url.protocol !== 'file:') await receiveAll(url, file, download, options);
  try {
    // The digests are those of this copy, which nobody else can change. Others may have put an endless file in the folder.
    if (url.protocol === 'file:') {
      const end = download.size ?? download.maxSize;
      await pipeline(createReadStream(url, { end }), createWriteStream(file, { mode: 0o600 }));
    }
    await verify(file, download);
  } catch (error) {
    rmSync(file, { force: true });
    // A power failure can damage what an earlier run has received.
    if (isContinued) return downloadPackage(download, options);
    throw error;
  }
  return file;
}

async function receiveAll(
  url: URL,
  file: string,
  download: Download,
  options: DownloadOptions,
): Promise<void> {
  const { retryDelaysMs = [1000, 5000, 15_000] } = options;
  const isSafe =
    url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname));
  if (!isSafe) throw new Error('The download address does not use https');
  for (let failures = 0; ;) {
    const before = sizeOf(file);
    try {
      if (before !== download.size) await receive(url, file, download, options);
      return;
    } catch (error) {
      if (sizeOf(file) > before) failures = 0;
      // The user needs the room more than the next attempt needs this part.
      if (isDiskFull(error)) rmSync(file, { force: true });
      const wait = retryDelaysMs[failures++];
      if (error instanceof RefusedError || isDiskFull(error) || wait === undefined) {
        throw new Error(`The download failed: ${describe(error)}`, { cause: error });
      }
      await sleep(wait);
    }
  }
}

async function receive(
  url: URL,
  file: string,
  { size, maxSize }: Download,
  { onProgress, stallTimeoutMs = 60_000, fetch: send = fetch }: DownloadOptions,
): Promise<void> {
  const stalled = new AbortController();
  const watch = setTimeout(
    () => stalled.abort(new Error('The server sent nothing: timeout')),
    stallTimeoutMs,
  );
  const received = sizeOf(file);
  const headers: Record<string, string> = received > 0 ? { range: `bytes=${received}-` } : {};
  let descriptor: number | undefined;
  try {
    requireDiskSpace(path.dirname(file), (size ?? 0) - received);
    const response = await send(url, { headers, redirect: 'follow', signal: stalled.signal });
    if (response.status === 416) rmSync(file, { force: true });
    if (!response.ok || !response.body) {
      const message = `The server answered HTTP ${response.status}`;
      const isFinal = response.status >= 400 && response.status < 500 && response.status !== 416;
      throw isFinal ? new RefusedError(message) : new Error(message);
    }
    if (url.protocol === 'https:' && new URL(response.url).protocol !== 'https:')
      throw new RefusedError('The server redirects to an address without https');
    // A server that ignores the range sends everything again.
    const isContinued = response.status === 206;
    descriptor = openSync(file, isContinued ? 'a' : 'w', 0o600);
    let transferred = isContinued ? received : 0;
    for await (const chunk of response.body) {
      watch.refresh();
      transferred += chunk.length;
      if (transferred > (size ?? maxSize)) {
        rmSync(file, { force: true });
        throw new RefusedError('The package is larger than its stated size');
      }
      writeWhole(descriptor, chunk);
      onProgress(transferred, size ?? maxSize);
    }
    if (size !== undefined && transferred < size)
      throw new Error('The network connection ended early');
    fsyncSync(descriptor);
  } catch (error) {
    throw stalled.signal.aborted ? stalled.signal.reason : error;
  } finally {
    clearTimeout(watch);
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

async function verify(file: string, { size, sha512, md5 }: Download): Promise<void> {
  if (size !== undefined && sizeOf(file) !== size)
    throw new Error('The downloaded package does not have the stated size');
  const hashes = [createHash('sha512'), createHash('md5')] as const;
  for await (const chunk of createReadStream(file, { highWaterMark: 1024 * 1024 }))
    for (const hash of hashes) hash.update(chunk as Buffer);
  const [actualSha512, actualMd5] = hashes.map((hash) => hash.digest('hex'));
  if (actualSha512 !== sha512.toLowerCase())
    throw new Error('The downloaded package has a wrong checksum (sha512)');
  if (md5 && actualMd5 !== md5.toLowerCase())
    throw new Error('The downloaded package has a wrong checksum (md5)');
}

function sizeOf(file: string): number {
  return existsSync(file) ? statSync(file).size : 0;
}

/** Network errors of `fetch` have their reason in the cause. */
function describe(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return cause ? `${errorMessage(error)} (${errorMessage(cause)})` : errorMessage(error);
}
