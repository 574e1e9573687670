import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { UploadErrorReason } from '#shared/artifact-space/uploads.ts';
import { translate } from '#shared/locale/translate.ts';
import { ArtifactApiError, notFound } from '../artifact-api-error.ts';
import type { ArtifactClient } from '../cloud/artifact-client.ts';
import { describeUploadError, LocalArtifactFailure, UNCERTAIN } from './upload-failures.ts';
import type { PreparedUpload } from './upload-sources.ts';

const log = createCategoryLogger('ArtifactUpload');
/** Its value tells this transfer's file from another at the same path. */
const markerKey = 'nuvikwork_desktop_transfer';
const maxRunning = 3;

const fileResult = z.object({
  path: z.string(),
  size: z.number(),
  mime_type: z.string(),
  metadata: z.record(z.string(), z.string()),
  operation: z.string().optional(),
  resource_id: z.string().optional(),
  session_id: z.string().optional(),
  content_revision: z.string().optional(),
});

export type TransferRequest = { request_id: string; metadata?: Record<string, string> } & (
  | { operation: 'upload'; path: string }
  | { operation: 'replace'; target_file_id: string; expected_revision: string }
);

export interface TransferView {
  request_id: string;
  status:
    | 'queued'
    | 'uploading'
    | 'completing'
    | 'cancelling'
    | 'completed'
    | 'cancelled'
    | 'failed'
    | 'uncertain';
  total_bytes: number;
  uploaded_bytes: number;
  session_id?: string;
  result?: z.infer<typeof fileResult>;
  error: { code: string; reason: UploadErrorReason } | null;
}

export interface TransferContext {
  key: string;
  assertCurrent: () => void;
}

interface StartContext extends TransferContext {
  client: ArtifactClient;
  prepare: (check: () => void) => Promise<PreparedUpload>;
  onProgress?: (view: TransferView) => void;
}

interface Entry {
  input: TransferRequest;
  view: TransferView;
  context: StartContext;
  mime?: string;
  marker: string;
  /** Settles once the store has answered the request for an upload session. */
  creation?: Promise<void>;
  completeSent: boolean;
  cancelRequested: boolean;
  abort: AbortController;
  task: Promise<void>;
}

type Address = Pick<TransferRequest, 'request_id'>;

/** Sends files to the cloud store in chunks, and verifies what the store made of them. */
export class DuxoUploadService {
  readonly #entries = new Map<string, Entry>();
  readonly #waiting: (() => void)[] = [];
  #runningCount = 0;

  /** Starts a transfer, or returns the one that already has this request id. */
  start(input: TransferRequest, context: StartContext): TransferView {
    context.assertCurrent();
    const known = this.#entries.get(keyOf(input, context));
    if (known) return { ...known.view };
    const entry: Entry = {
      input,
      context,
      view: {
        request_id: input.request_id,
        status: 'queued',
        total_bytes: 0,
        uploaded_bytes: 0,
        error: null,
      },
      marker: randomUUID(),
      completeSent: false,
      cancelRequested: false,
      abort: new AbortController(),
      task: Promise.resolve(),
    };
    this.#entries.set(keyOf(input, context), entry);
    entry.task = this.#inSlot(entry);
    return { ...entry.view };
  }

  /** Returns the transfer's state. An uncertain one is checked against the store again. */
  async get(input: Address, context: TransferContext): Promise<TransferView> {
    const entry = this.#find(input, context);
    if (entry.view.status === 'uncertain') await this.#confirm(entry);
    return { ...entry.view };
  }

  /** Returns the transfer's state once it has ended. */
  async wait(input: Address, context: TransferContext): Promise<TransferView> {
    const entry = this.#find(input, context);
    await entry.task;
    return { ...entry.view };
  }

  /** Cancels a transfer. The result is "completed" if the store finished first. */
  async cancel(input: Address, context: TransferContext): Promise<TransferView> {
    const entry = this.#find(input, context);
    const { view } = entry;
    if (['completed', 'cancelled', 'failed'].includes(view.status)) return { ...view };
    entry.cancelRequested = true;
    entry.abort.abort();
    if (view.status === 'queued') view.status = 'cancelled';
    else if (!entry.completeSent) view.status = 'cancelling';
    await entry.task;
    return { ...view };
  }

  /** Aborts and forgets one transfer. */
  forget(input: Address, context: TransferContext): void {
    this.#entries.get(keyOf(input, context))?.abort.abort();
    this.#entries.delete(keyOf(input, context));
  }

  dispose(): void {
    for (const { abort } of this.#entries.values()) abort.abort();
    this.#entries.clear();
  }

  #find(input: Address, context: TransferContext): Entry {
    context.assertCurrent();
    const entry = this.#entries.get(keyOf(input, context));
    if (!entry) throw notFound();
    return entry;
  }

  async #inSlot(entry: Entry): Promise<void> {
    const { signal } = entry.abort;
    while (this.#runningCount >= maxRunning && !signal.aborted) {
      await new Promise<void>((resolve) => {
        this.#waiting.push(resolve);
        signal.addEventListener('abort', () => resolve(), { once: true });
      });
    }
    if (signal.aborted) return;
    this.#runningCount += 1;
    await this.#transfer(entry).catch((error: unknown) => this.#fail(entry, error));
    this.#runningCount -= 1;
    for (const wake of this.#waiting.splice(0)) wake();
  }

  async #transfer(entry: Entry): Promise<void> {
    const {
      input,
      view,
      context,
      abort: { signal },
    } = entry;
    const { client } = context;
    const check = (): void => {
      signal.throwIfAborted();
      context.assertCurrent();
    };
    view.status = 'uploading';
    const { source, mimeType, maxChunkSize, maxChunks, validate } = await context.prepare(check);
    try {
      const totalChunks = Math.ceil(source.size / maxChunkSize);
      if (totalChunks > maxChunks) throw new ArtifactApiError(413, 'FILE_TOO_LARGE');
      entry.mime = mimeType;
      view.total_bytes = source.size;
      check();
      const metadata = { ...input.metadata, [markerKey]: entry.marker };
      const json = {
        ...input,
        metadata,
        size: source.size,
        mime_type: mimeType,
        chunk_size: maxChunkSize,
      };
      // A cancel does not abort this call, because only its answer names the session to clean up.
      entry.creation = client
        .callStore('POST', '/upload', z.object({ session_id: z.string() }), { json })
        .then((session) => void (view.session_id = session.session_id));
      await untilAborted(entry.creation, signal);
      for (let index = 0; index < totalChunks; index += 1) {
        const body = await source.read(
          view.uploaded_bytes,
          Math.min(maxChunkSize, source.size - view.uploaded_bytes),
        );
        await client.callStore('PUT', `${sessionPath(entry)}/chunks/${index}`, z.unknown(), {
          body,
          signal,
        });
        view.uploaded_bytes += body.length;
        context.onProgress?.({ ...view });
      }
      await validate();
      check();
    } finally {
      await source.close();
    }
    check();
    entry.completeSent = true;
    view.status = 'completing';
    accept(entry, await client.callStore('POST', `${sessionPath(entry)}/complete`, z.unknown()));
  }

  async #fail(entry: Entry, error: unknown): Promise<void> {
    const { view } = entry;
    const isAnswered =
      error instanceof LocalArtifactFailure ||
      (error instanceof ArtifactApiError &&
        error.status < 500 &&
        error.status !== 408 &&
        error.code !== 'IDENTITY_CHANGED');
    if (entry.completeSent && !isAnswered) {
      view.status = 'uncertain';
      view.error = { code: UNCERTAIN, reason: 'uncertain' };
      // A stale identity leaves the transfer uncertain; nobody can ask for it any more.
      await reconcile(entry).catch(() => {});
      return;
    }
    // Nobody waits for it, because a store that has stopped answering would keep a cancelled upload running.
    void Promise.allSettled([entry.creation]).then(() => cleanup(entry));
    const isCancelled = entry.cancelRequested && !entry.completeSent;
    view.status = isCancelled ? 'cancelled' : 'failed';
    view.error = isCancelled ? null : describeUploadError(error);
  }

  /** The store drops only a session that it has not completed, so a dropped one has certainly failed. */
  async #confirm(entry: Entry): Promise<void> {
    await reconcile(entry);
    if (entry.view.status === 'completed' || !(await cleanup(entry))) return;
    entry.view.status = 'failed';
    entry.view.error = { code: 'UPLOAD_FAILED', reason: 'network' };
  }
}

/** Completes the view with the store's result. Throws if that is not what was sent. */
function accept({ input, view, mime, marker, context }: Entry, raw: unknown): void {
  const result = fileResult.safeParse(raw).data;
  if (result?.size !== view.total_bytes || result.mime_type !== mime)
    throw new LocalArtifactFailure(translate('en', 'artifacts.uploadResultUnverifiable'));
  if (input.operation === 'upload') {
    if (result.path !== input.path || result.metadata[markerKey] !== marker)
      throw new LocalArtifactFailure(translate('en', 'artifacts.uploadResultMismatch'));
  } else if (
    result.operation !== 'replace' ||
    result.resource_id !== input.target_file_id ||
    result.session_id !== view.session_id ||
    result.content_revision !== String(BigInt(input.expected_revision) + 1n)
  ) {
    throw new LocalArtifactFailure(translate('en', 'artifacts.replaceResultUnverifiable'));
  }
  context.assertCurrent();
  Object.assign(view, {
    status: 'completed',
    uploaded_bytes: view.total_bytes,
    result,
    error: null,
  });
}

/** Asks the store for the result of a completion call whose answer was lost. */
async function reconcile(entry: Entry): Promise<void> {
  const { input, view, context } = entry;
  if (!view.session_id || !entry.completeSent) return;
  try {
    if (input.operation === 'upload')
      return accept(entry, await context.client.uploadedFileDetails(input.path));
    const session = await context.client.getUpload(view.session_id);
    if (session.status === 'completed') accept(entry, session.result);
  } catch (error) {
    context.assertCurrent();
    if (error instanceof LocalIdentityError) throw error;
  }
}

/** Drops the store's upload session. Returns whether none is left. */
async function cleanup(entry: Entry): Promise<boolean> {
  const record = (stage: string, fields?: object): void =>
    log.info('Upload session clean-up', { requestId: entry.input.request_id, stage, ...fields });
  if (!entry.view.session_id) {
    record('skipped');
    return true;
  }
  try {
    entry.context.assertCurrent();
    record('started');
    await entry.context.client.callStore('DELETE', sessionPath(entry), z.unknown());
    record('deleted');
    return true;
  } catch (error) {
    record('failed', describeUploadError(error));
    return false;
  }
}

function sessionPath({ view }: Entry): string {
  return `/upload/${encodeURIComponent(view.session_id ?? '')}`;
}

function keyOf(input: Address, context: TransferContext): string {
  return JSON.stringify([context.key, input.request_id]);
}
