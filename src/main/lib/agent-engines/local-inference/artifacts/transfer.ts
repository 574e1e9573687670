import { createReadStream } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { delay } from '#shared/async/abort.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { assertNotAborted, refuse } from './failures.ts';
import type { ArtifactFile } from './types.ts';
import { lstatIfPresent } from './verification.ts';

export interface TransferOptions {
  /** Receives the number of bytes that the target holds. */
  onReceived: (bytes: number) => void;
}

export interface DownloadOptions extends TransferOptions {
  fetch: NetworkFetch;
  /** Holds the wait before each retry. A retry that receives something starts them again. */
  retryDelaysMs?: readonly number[];
}

const idleTimeoutMs = 60_000;
const transientStatuses = new Set([408, 425, 429]);

class TransientError extends Error {}

/**
 * Copies a file, going on where an earlier copy stopped. The content is not compared: callers must verify the target's
 * digest.
 */
export async function copyLocalArtifact(
  source: string,
  target: string,
  artifact: Pick<ArtifactFile, 'id' | 'sizeBytes'>,
  signal: AbortSignal | undefined,
  { onReceived }: TransferOptions,
): Promise<void> {
  const found = await stat(source).catch(() => undefined);
  if (!found?.isFile()) throw refuse(`Local artifact does not exist: ${source}`);
  const { id, sizeBytes } = artifact;
  if (found.size !== sizeBytes) {
    throw refuse(`Artifact size mismatch for ${id}: expected ${sizeBytes}, got ${found.size}`);
  }
  let copied = await sizeForResume(target, sizeBytes);
  if (copied === sizeBytes) return;
  const handle = await open(target, 'a', 0o600);
  try {
    onReceived(copied);
    for await (const chunk of createReadStream(source, { start: copied, highWaterMark: 2 ** 20 })) {
      assertNotAborted(signal);
      await handle.writeFile(chunk as Buffer);
      copied += (chunk as Buffer).length;
      onReceived(copied);
    }
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** Downloads a file, going on after interruptions. Callers must verify the target's digest. */
export async function downloadArtifact(
  artifact: ArtifactFile,
  target: string,
  signal: AbortSignal | undefined,
  options: DownloadOptions,
): Promise<void> {
  const { retryDelaysMs = [1000, 2000, 5000, 10_000, 20_000] } = options;
  let retries = 0;
  let furthest = 0;
  for (;;) {
    const before = await sizeForResume(target, artifact.sizeBytes);
    if (before === artifact.sizeBytes) return;
    if (before > furthest) retries = 0;
    furthest = Math.max(furthest, before);
    try {
      await receive(artifact, target, before, signal, options);
      return;
    } catch (error) {
      assertNotAborted(signal);
      if (!(error instanceof TransientError)) throw error;
      const pause = retryDelaysMs[retries];
      if (pause === undefined) throw downloadFailed(artifact, error.message, error.cause);
      retries += 1;
      await delay(pause, signal).catch(() => assertNotAborted(signal));
    }
  }
}

async function receive(
  artifact: ArtifactFile,
  target: string,
  from: number,
  signal: AbortSignal | undefined,
  { fetch, onReceived }: DownloadOptions,
): Promise<void> {
  const { sourceUrl, sizeBytes } = artifact;
  // A compressed answer would have another length, and could not be continued.
  const headers = { 'accept-encoding': 'identity', ...(from > 0 && { range: `bytes=${from}-` }) };
  const response = await orTransient(
    fetch(sourceUrl, {
      headers,
      credentials: 'omit',
      signal: signal ?? null,
      dovriBodyIdleTimeoutMs: idleTimeoutMs,
    }),
  );
  const reader = response.body?.getReader();
  try {
    const { status } = response;
    if (status >= 500 || transientStatuses.has(status)) {
      throw new TransientError(`the server answered HTTP ${status}`);
    }
    const sizeOnServer = fileSizeOnServer(response);
    if (sizeOnServer !== undefined && sizeOnServer !== sizeBytes) {
      throw downloadFailed(artifact, 'the server has another file by now');
    }
    if (status === 416) {
      await rm(target, { force: true });
      throw new TransientError('the server cannot continue the download');
    }
    if (!response.ok || !reader) {
      throw downloadFailed(artifact, `the server answered HTTP ${status}`);
    }
    if (isDowngraded(sourceUrl, response)) {
      throw downloadFailed(artifact, 'the server redirects to an address without https');
    }
    // A server that ignores the range sends the whole file again.
    const isContinued = status === 206 && from > 0;
    const handle = await open(target, isContinued ? 'a' : 'w', 0o600);
    try {
      let received = isContinued ? from : 0;
      onReceived(received);
      for (;;) {
        const { done, value } = await orTransient(reader.read());
        if (done) break;
        received += value.length;
        if (received > sizeBytes) {
          await rm(target, { force: true });
          throw downloadFailed(artifact, 'the file is larger than expected');
        }
        await handle.writeFile(value);
        onReceived(received);
      }
      if (received < sizeBytes) throw new TransientError('the connection ended early');
      await handle.sync();
    } finally {
      await handle.close();
    }
  } finally {
    await reader?.cancel().catch(() => {});
  }
}

/** Returns whether a redirect has led from https to an address without it. */
export function isDowngraded(address: string, { url }: Pick<Response, 'url'>): boolean {
  return address.startsWith('https:') && url !== '' && !url.startsWith('https:');
}

/** Returns the size of the whole file, if the server tells it. */
function fileSizeOnServer({ status, headers }: Response): number | undefined {
  const [, total] = /\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? [];
  if (total !== undefined) return Number(total);
  const length = headers.get('content-length');
  if (status !== 200 || length === null || headers.has('content-encoding')) return undefined;
  return Number(length);
}

/** Returns how much of the file is there. Removes anything that cannot be the beginning of it. */
async function sizeForResume(target: string, sizeBytes: number): Promise<number> {
  const found = await lstatIfPresent(target);
  if (!found) return 0;
  // A file with a second name may be the installed one, which must not change.
  const isOwn = found.isFile() && found.nlink === 1n;
  if (isOwn && found.size <= BigInt(sizeBytes)) return Number(found.size);
  await rm(target, { recursive: true, force: true });
  return 0;
}

async function orTransient<Value>(work: Promise<Value>): Promise<Value> {
  try {
    return await work;
  } catch (error) {
    throw new TransientError(errorMessage(error), { cause: error });
  }
}

function downloadFailed({ fileName }: ArtifactFile, reason: string, cause?: unknown): CodedError {
  return new CodedError('LOCAL_ARTIFACT_DOWNLOAD_FAILED', {
    message: `Failed to download ${fileName}: ${reason}`,
    ...(cause !== undefined && { cause }),
  });
}
