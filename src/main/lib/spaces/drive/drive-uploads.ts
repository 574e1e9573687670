import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { openArtifactUploadSource } from '#main/lib/artifact-space/uploads/upload-sources.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { Slots } from '#shared/async/slots.ts';
import { cutText } from '#shared/cut-text.ts';
import { CodedError, errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DriveUpload } from '#shared/spaces/drive.ts';
import { driveChildPath, driveFileName } from '#shared/spaces/drive-paths.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { DriveUploadJob } from '#shared/spaces/transfers.ts';
import { assertDriveUploadSession } from '#shared/spaces/upload-session.ts';
import { createDriveUploadWithConflictRetry } from './conflict-retry.ts';
import { listMissingParts, transferSpaceDriveUpload } from './send-bytes.ts';
import type { SpaceDrive } from './space-drive.ts';

const maxJobs = 200;
/** Together they last for about a minute without a network. */
const maxRetries = 8;
const retryBackoff = { firstMs: 500, maxMs: 15_000 };
/** Statuses of a storage target after which the drive may name a better one. 403 is that of an expired address. */
const transientStatuses = [403, 408, 429, 500, 502, 503, 504];

interface Deps {
  drive: SpaceDrive;
  /** Throws unless the context's account is signed in. */
  assertDriveContext: (context: SpaceDriveContext) => void;
  fetch: NetworkFetch;
  log: Pick<CategoryLogger, 'warn'>;
  retryBackoff?: typeof retryBackoff;
}

interface Entry {
  context: SpaceDriveContext;
  job: DriveUploadJob;
  file: string;
  assertSource: () => void;
  abort: AbortController;
  uploadId?: string;
  ended: Promise<void>;
}

type Source = Awaited<ReturnType<typeof openArtifactUploadSource>>;

/** Uploads local files into the drives of spaces. */
export class DriveUploads {
  readonly #deps: Deps;
  readonly #entries = new Map<string, Entry>();
  readonly #slots = new Slots({ concurrency: 3 });
  readonly #changed = new Emitter<Entry>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts to upload a file. `assertSource` throws once the file may no longer be read. */
  async start(
    context: SpaceDriveContext,
    directory: string,
    file: string,
    assertSource: () => void = () => {},
  ): Promise<DriveUploadJob> {
    this.#deps.assertDriveContext(context);
    const stats = await stat(file);
    if (!stats.isFile()) throw new CodedError('FILE_NOT_REGULAR');
    this.#forgetOldest();
    const name = toDriveName(path.basename(file));
    const job: DriveUploadJob = {
      id: randomUUID(),
      name,
      status: 'uploading',
      loaded: 0,
      total: stats.size,
      path: driveChildPath(directory, name),
    };
    const abort = new AbortController();
    const entry: Entry = { context, job, file, assertSource, abort, ended: Promise.resolve() };
    this.#entries.set(job.id, entry);
    entry.ended = this.#run(entry);
    return { ...job };
  }

  /** Returns the job once it has ended. */
  async wait(context: SpaceDriveContext, id: string): Promise<DriveUploadJob> {
    const entry = this.#require(context, id);
    await entry.ended;
    return { ...entry.job };
  }

  /** Returns the job, which is "completed" if that came first. */
  cancel(context: SpaceDriveContext, id: string): Promise<DriveUploadJob> {
    this.#require(context, id).abort.abort();
    return this.wait(context, id);
  }

  /** Forgets a job that has ended. */
  dismiss(context: SpaceDriveContext, id: string): void {
    const { job } = this.#require(context, id);
    if (job.status !== 'uploading') this.#entries.delete(id);
  }

  /** Yields the job now and after each change, until it has ended. */
  async *watch(
    context: SpaceDriveContext,
    id: string,
    signal?: AbortSignal,
  ): AsyncGenerator<DriveUploadJob> {
    const entry = this.#require(context, id);
    const changes = eventStream(this.#changed.on, signal);
    try {
      for (;;) {
        const job = { ...entry.job };
        yield job;
        if (job.status !== 'uploading') return;
        let change = await changes.next();
        while (!change.done && change.value !== entry) change = await changes.next();
        if (change.done) return;
      }
    } finally {
      await changes.return();
    }
  }

  countRunning(): number {
    return [...this.#entries.values()].filter(({ job }) => job.status === 'uploading').length;
  }

  /** Ends all uploads, because their account has left. The drive keeps what has arrived until it expires. */
  dispose(): void {
    for (const { abort } of this.#entries.values()) abort.abort();
    this.#entries.clear();
  }

  async #run(entry: Entry): Promise<void> {
    const { signal } = entry.abort;
    let outcome: Partial<DriveUploadJob>;
    try {
      await this.#slots.acquire(signal);
      try {
        outcome = describe(await this.#upload(entry));
      } finally {
        this.#slots.release();
      }
    } catch (error) {
      outcome = await this.#settle(entry, error);
    }
    this.#update(entry, outcome);
  }

  async #upload(entry: Entry): Promise<DriveUpload> {
    const { context, file, assertSource, abort } = entry;
    const { assertDriveContext } = this.#deps;
    const { signal } = abort;
    const check = (): void => {
      signal.throwIfAborted();
      assertDriveContext(context);
      assertSource();
    };
    const source = await openArtifactUploadSource(file, check);
    try {
      this.#update(entry, { total: source.size });
      const uploadId = await this.#send(entry, source);
      await source.assertUnchanged();
      await source.validateUploaded();
      check();
      return await this.#complete(entry, uploadId);
    } finally {
      await source.close();
    }
  }

  /** Sends the file's parts, and returns the id of the upload. After a transient failure, the drive says what it still misses. */
  async #send(entry: Entry, source: Source): Promise<string> {
    const { drive, retryBackoff: backoff = retryBackoff } = this.#deps;
    const { context, job, abort } = entry;
    for (let retries = 0; ; retries += 1) {
      const { loaded } = job;
      try {
        const session = entry.uploadId
          ? await drive.resumeUpload(context, entry.uploadId, abort.signal)
          : await this.#create(entry, source.size);
        entry.uploadId = session.upload_id;
        assertDriveUploadSession(session, source.size);
        await this.#sendMissingParts(entry, source, session);
        return session.upload_id;
      } catch (error) {
        abort.signal.throwIfAborted();
        if (job.loaded > loaded) retries = 0;
        if (!isTransient(error) || retries >= maxRetries) throw error;
        await delay(backoffDelay(retries, backoff), abort.signal);
      }
    }
  }

  #create(entry: Entry, size: number): Promise<DriveUpload> {
    const { context, job, abort } = entry;
    const { signal } = abort;
    return createDriveUploadWithConflictRetry({
      create: (path) => this.#deps.drive.createUpload(context, { path, size_bytes: size }, signal),
      path: job.path,
      signal,
      onPathChange: (path) => this.#update(entry, { path, name: driveFileName(path) }),
    });
  }

  async #sendMissingParts(entry: Entry, source: Source, session: DriveUpload): Promise<void> {
    const { fetch, log } = this.#deps;
    const { signal } = entry.abort;
    const missing = listMissingParts(session);
    let loaded = source.size - missing.reduce((sum, { size }) => sum + size, 0);
    for (const { offset, size, target } of missing) {
      const bytes = await source.read(offset, size);
      await transferSpaceDriveUpload(target, bytes, { fetch, log, signal });
      loaded += size;
      this.#update(entry, { loaded });
    }
  }

  /** If the answer is lost, the drive may have completed the upload all the same. */
  async #complete({ context, abort }: Entry, uploadId: string): Promise<DriveUpload> {
    const { drive } = this.#deps;
    try {
      return await drive.completeUpload(context, uploadId, abort.signal);
    } catch (error) {
      if (!hasErrorCode(error, 'API_UNREACHABLE')) throw error;
      const session = await drive.resumeUpload(context, uploadId, abort.signal);
      return session.state === 'completed'
        ? session
        : drive.completeUpload(context, uploadId, abort.signal);
    }
  }

  /** Has the drive drop an upload that has failed. One that has completed before is kept. */
  async #settle(entry: Entry, error: unknown): Promise<Partial<DriveUploadJob>> {
    const { context, uploadId, abort, job } = entry;
    const { drive, log } = this.#deps;
    const settled = uploadId
      ? await drive
          .cancelUpload(context, uploadId)
          .catch(() => drive.resumeUpload(context, uploadId))
          .catch(() => undefined)
      : undefined;
    if (settled?.state === 'completed') return describe(settled);
    if (abort.signal.aborted) return { status: 'cancelled' };
    log.warn('Failed to upload a file to a space', { id: job.id, error: errorMessage(error) });
    // Only the network fails without a code.
    const code = errorCode(error) ?? 'API_UNREACHABLE';
    const hasChanged = code === 'VERSION_CONFLICT';
    return { status: 'failed', errorCode: hasChanged ? 'upload_source_changed' : code };
  }

  #require({ scope, spaceId }: SpaceDriveContext, id: string): Entry {
    const entry = this.#entries.get(id);
    const { context } = entry ?? {};
    const isTheirs =
      context?.spaceId === spaceId &&
      context.scope.userId === scope.userId &&
      context.scope.orgId === scope.orgId;
    if (!entry || !isTheirs) throw new DriveApiError(404, 'not_found');
    return entry;
  }

  #update(entry: Entry, change: Partial<DriveUploadJob>): void {
    Object.assign(entry.job, change);
    this.#changed.emit(entry);
  }

  /** Pages dismiss the jobs that they have started, but a closed page cannot. */
  #forgetOldest(): void {
    if (this.#entries.size < maxJobs) return;
    for (const [id, { job }] of this.#entries) {
      if (job.status === 'uploading') continue;
      this.#entries.delete(id);
      return;
    }
  }
}

/** The file may have arrived under another name than the job's, if another upload was faster. */
function describe({ entry, size_bytes: size }: DriveUpload): Partial<DriveUploadJob> {
  return {
    status: 'completed',
    loaded: size,
    total: size,
    ...(entry && { entryId: entry.id, path: entry.path, name: driveFileName(entry.path) }),
  };
}

/** A request for bytes that gets no answer fails with an error that has no code of ours. */
function isTransient(error: unknown): boolean {
  if (error instanceof DriveApiError) return transientStatuses.includes(error.status);
  return !(error instanceof CodedError) || hasErrorCode(error, 'API_UNREACHABLE');
}

/** Returns the name without what a drive refuses. Mac computers write accents as characters of their own. */
function toDriveName(name: string): string {
  const clean = name.normalize('NFC').replaceAll(/[\\\p{Cc}]/gu, '_');
  const { name: stem, ext } = path.parse(clean);
  return clean.length <= 200 ? clean : cutText(stem, 150) + cutText(ext, 20);
}
