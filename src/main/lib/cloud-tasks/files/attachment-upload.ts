import { createHash } from 'node:crypto';
import * as z from 'zod';
import { ArtifactApiError } from '#main/lib/artifact-space/artifact-api-error.ts';
import type { ArtifactClient } from '#main/lib/artifact-space/cloud/artifact-client.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { errorCode } from '#shared/errors.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { AttachmentSource } from './attachment-sources.ts';
import { readStoredFile, type StoredFile } from './stored-file.ts';

const chunkSize = 4 * 1024 * 1024;
const maxRetries = 6;

/** What is known of an upload. It lets the next attempt go on where the last one stopped. */
export interface UploadState {
  path: string;
  size: number;
  sha256?: string;
  uploadSessionId?: string;
  /** Is set before the store is asked to complete the file, and cleared once that has certainly not happened. */
  completing: boolean;
}

type Call = <Result>(work: (client: ArtifactClient) => Promise<Result>) => Promise<Result>;

interface Upload {
  state: UploadState;
  source: AttachmentSource;
  /** Runs a request with a fresh credential. */
  call: Call;
  signal: AbortSignal;
  /** The first wait after a failed attempt, in milliseconds. */
  retryDelayMs: number;
  onProgress: (percent: number) => void;
}

/**
 * Sends a file in chunks and checks its digest in the store. Continues after transient failures, and throws the last one
 * when too many follow each other.
 */
export async function uploadAttachment(upload: Upload): Promise<void> {
  const { signal, retryDelayMs, onProgress } = upload;
  let failures = 0;
  const progress = (percent: number): void => {
    failures = 0;
    onProgress(percent);
  };
  for (;;) {
    try {
      return await attempt({ ...upload, onProgress: progress });
    } catch (error) {
      const isTransient = error instanceof CloudTaskError && error.code === 'NETWORK_UNAVAILABLE';
      if (signal.aborted || !isTransient || failures >= maxRetries) throw error;
      await delay(backoffDelay(failures, { firstMs: retryDelayMs, maxMs: 30_000 }), signal);
      failures += 1;
    }
  }
}

async function attempt({ state, source, call, onProgress }: Upload): Promise<void> {
  const session = await openSession(state, source, call);
  const hash = createHash('sha256');
  for (let position = 0, index = 0; position < source.size; index += 1) {
    const body = await source.read(position, Math.min(chunkSize, source.size - position));
    hash.update(body);
    position += body.length;
    if (session.uploaded.has(index)) continue;
    await call((client) =>
      client.callStore('PUT', `${session.path}/chunks/${index}`, z.unknown(), { body }),
    );
    // The last percent is the store's confirmation.
    onProgress(Math.floor((position / source.size) * 99));
  }
  await source.check('complete');
  state.sha256 = hash.digest('hex');
  state.completing = true;
  await call((client) => client.callStore('POST', `${session.path}/complete`, z.unknown()));
  if (await call((client) => isStored(client, state))) return;
  // The next attempt sends everything again.
  state.uploadSessionId = undefined;
  throw new CloudTaskError('ARTIFACT_INTEGRITY_FAILED');
}

async function openSession(
  state: UploadState,
  { size, mimeType }: AttachmentSource,
  call: Call,
): Promise<{ path: string; uploaded: Set<number> }> {
  const known = await call((client) => findSession(client, state));
  if (known) return { path: sessionPath(state), uploaded: new Set(known.uploaded_chunks) };
  const json = {
    operation: 'upload',
    path: state.path,
    size,
    chunk_size: chunkSize,
    mime_type: mimeType,
    metadata: {},
  };
  const created = await call((client) =>
    client.callStore('POST', '/upload', z.object({ session_id: z.string() }), { json }),
  );
  state.uploadSessionId = created.session_id;
  return { path: sessionPath(state), uploaded: new Set() };
}

async function findSession(client: ArtifactClient, { uploadSessionId }: UploadState) {
  if (!uploadSessionId) return undefined;
  try {
    return await client.getUpload(uploadSessionId);
  } catch (error) {
    // The store has dropped the session, because it restarted or a day has passed.
    if (error instanceof ArtifactApiError && error.status === 404) return undefined;
    throw error;
  }
}

/** Returns whether the store holds exactly what was sent. Deletes a file that is anything else. */
export async function isStored(client: ArtifactClient, state: UploadState): Promise<boolean> {
  let file: StoredFile;
  try {
    file = await readStoredFile(client, state.path, 'download');
  } catch (error) {
    if (errorCode(error) === 'FILE_NOT_FOUND') return false;
    throw error;
  }
  if (file.size === state.size && (file.sha256 ?? state.sha256) === state.sha256) return true;
  if (file.id) await client.remove({ resourceType: 'duxo_file', resourceId: file.id });
  state.uploadSessionId = undefined;
  return false;
}

/** Drops what the store has received so far. Throws if the file is complete already. */
export async function cancelUpload(client: ArtifactClient, state: UploadState): Promise<void> {
  if (state.uploadSessionId) await client.callStore('DELETE', sessionPath(state), z.unknown());
}

function sessionPath({ uploadSessionId = '' }: UploadState): string {
  return `/upload/${encodeURIComponent(uploadSessionId)}`;
}
