import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { fromDuxoArtifact } from '#shared/artifact-space/items.ts';
import { type ArtifactItem, listRequestSchema } from '#shared/artifact-space/records.ts';
import type { UploadJob } from '#shared/artifact-space/uploads.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { ArtifactApiError, notFound } from '../artifact-api-error.ts';
import type { ArtifactClient } from '../cloud/artifact-client.ts';
import type { ArtifactScope } from '../cloud/artifact-scope.ts';
import { isCurrent, type LocalArtifactHostContext } from '../local/contexts.ts';
import { DuxoUploadService, type TransferView } from './duxo-upload-service.ts';
import { describeUploadError, UNCERTAIN, UploadFailure } from './upload-failures.ts';
import type { UploadSource } from './upload-sources.ts';

const maxJobs = 128;
const maxNameAttempts = 200;

type Context = Pick<LocalArtifactHostContext, 'run' | 'assertCurrent'>;

interface Deps {
  capture: () => { operation: ArtifactScope; context: Context };
  /** Calls back when the operation's identity ends. */
  watch: (operation: ArtifactScope, onEnd: () => void) => Dispose;
  changed: (operationKey: string) => void;
  client: (operation: ArtifactScope) => ArtifactClient;
}

interface Entry {
  operation: ArtifactScope;
  context: Context;
  openSource: () => Promise<UploadSource>;
  source: UploadSource;
  job: UploadJob;
  abort: AbortController;
  uncertain: boolean;
  cancelling: boolean;
  running?: Promise<void>;
  /** Names the latest transfer. */
  request?: { request_id: string };
  targetPath?: string;
  /** Set once the transfer is known to have completed. */
  uploadedPath?: string;
}

/** Runs the uploads of the artifact space. A job ends when its file is listed among the cloud artifacts. */
export class ArtifactSpaceUploadService {
  readonly #deps: Deps;
  readonly #entries = new Map<string, Entry>();
  readonly #transfers = new DuxoUploadService();
  readonly #jobsChanged = new Emitter();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onJobsChanged = this.#jobsChanged.on;

  /** Returns the jobs of the current identity, and drops all others. */
  list(): UploadJob[] {
    for (const entry of this.#entries.values()) if (!isCurrent(entry.operation)) this.#drop(entry);
    return Array.from(this.#entries.values(), ({ job }) => ({ ...job }));
  }

  /** Starts a job, or returns the unfinished one for the same content. */
  async start(sourceFactory: (context: Context) => Promise<UploadSource>): Promise<UploadJob> {
    const { operation, context } = this.#deps.capture();
    const openSource = (): Promise<UploadSource> => context.run(() => sourceFactory(context));
    const source = await openSource();
    operation.assertCurrent();
    context.assertCurrent();
    this.list();
    const entries = [...this.#entries.values()];
    const same = entries.find(
      (entry) =>
        entry.source.key === source.key &&
        entry.source.revision === source.revision &&
        isBusy(entry),
    );
    if (same) return { ...same.job };
    if (entries.length >= maxJobs) {
      const finished = entries.find((entry) => !isBusy(entry));
      if (!finished) throw new ArtifactApiError(429, 'UPLOAD_JOB_LIMIT');
      this.#drop(finished);
    }
    const job: UploadJob = {
      id: randomUUID(),
      name: source.name,
      status: 'uploading',
      phase: 'preparing',
      loaded: 0,
      total: source.size,
    };
    const entry: Entry = {
      operation,
      context,
      openSource,
      source,
      job,
      abort: new AbortController(),
      uncertain: false,
      cancelling: false,
    };
    this.#entries.set(job.id, entry);
    void this.#launch(entry, 'preparing');
    return { ...job };
  }

  retry(jobId: string): UploadJob {
    const entry = this.#require(jobId);
    if (!entry.cancelling && !entry.running && entry.job.status !== 'completed') {
      const phase = entry.uncertain ? 'confirming' : 'preparing';
      void this.#launch(entry, entry.uploadedPath ? 'resolving' : phase);
    }
    return { ...entry.job };
  }

  async cancel(jobId: string): Promise<UploadJob> {
    const entry = this.#require(jobId);
    if (entry.job.status === 'uploading' && !entry.cancelling) {
      entry.cancelling = true;
      await this.#cancelTransfer(entry).finally(() => (entry.cancelling = false));
      this.#jobsChanged.emit();
    }
    return { ...entry.job };
  }

  /** Removes a job that has ended from the list. */
  dismiss(jobId: string): void {
    const entry = this.#require(jobId);
    if (entry.running || entry.cancelling) return;
    this.#drop(entry);
    this.#jobsChanged.emit();
  }

  dispose(): void {
    for (const entry of this.#entries.values()) this.#drop(entry);
  }

  async #cancelTransfer(entry: Entry): Promise<void> {
    const { operation, context, request } = entry;
    entry.abort.abort();
    const view = request && (await context.run(() => this.#transfers.cancel(request, operation)));
    await entry.running;
    operation.assertCurrent();
    if (view?.status !== 'completed' || entry.job.status === 'completed') return;
    // The store finished first, so the upload is kept.
    accept(entry, view);
    await this.#launch(entry, 'resolving');
  }

  #launch(entry: Entry, phase: UploadJob['phase']): Promise<void> {
    entry.abort = new AbortController();
    this.#update(entry, {
      status: 'uploading',
      phase,
      errorCode: undefined,
      errorReason: undefined,
    });
    entry.running = this.#run(entry).then((outcome) => {
      entry.running = undefined;
      this.#update(entry, outcome);
    });
    return entry.running;
  }

  async #run(entry: Entry): Promise<Partial<UploadJob>> {
    const { operation, context, job } = entry;
    const unwatch = this.#deps.watch(operation, () => this.#drop(entry));
    try {
      check(entry);
      if (!entry.uploadedPath) accept(entry, await context.run(() => this.#transfer(entry)));
      check(entry);
      this.#update(entry, { phase: 'resolving', loaded: job.total });
      const artifact = await this.#resolveCloud(entry);
      this.#deps.changed(operation.key);
      return { status: 'completed', phase: 'completed', artifact };
    } catch (error) {
      return describeFailure(entry, error);
    } finally {
      unwatch();
    }
  }

  async #transfer(entry: Entry): Promise<TransferView> {
    const { operation } = entry;
    if (entry.uncertain && entry.request) {
      const confirmed = await this.#transfers.get(entry.request, operation);
      if (confirmed.status !== 'failed') return confirmed;
      entry.uncertain = false;
    }
    if (entry.request) {
      // The file may have changed since the last attempt.
      entry.source = await entry.openSource();
      this.#update(entry, { loaded: 0, total: entry.source.size });
    }
    const { source } = entry;
    const { path: wanted, metadata } = source.destination(randomUUID());
    // The store never overwrites a file, so a name that is taken gets a number.
    for (let attempt = 1; ; attempt += 1) {
      check(entry);
      if (entry.request) this.#transfers.forget(entry.request, operation);
      entry.request = { request_id: randomUUID() };
      entry.targetPath = numberPath(wanted, attempt);
      this.#transfers.start(
        { ...entry.request, operation: 'upload', path: entry.targetPath, metadata },
        {
          ...operation,
          client: this.#deps.client(operation),
          prepare: source.prepare,
          onProgress: (view) =>
            this.#update(entry, { phase: 'uploading', loaded: view.uploaded_bytes }),
        },
      );
      const view = await this.#transfers.wait(entry.request, operation);
      if (view.error?.code !== 'PATH_EXISTS' || attempt === maxNameAttempts) return view;
    }
  }

  async #resolveCloud(entry: Entry): Promise<ArtifactItem> {
    const { uploadedPath = '', job } = entry;
    const query = Array.from(path.posix.basename(uploadedPath)).slice(0, 100).join('');
    const request = listRequestSchema.parse({ query, filesOnly: true, includeExternal: false });
    const client = this.#deps.client(entry.operation);
    const cursors: string[] = [];
    for (;;) {
      const page = await client.list(request, [], cursors.at(-1));
      check(entry);
      const found = page.items.find(
        (item) => item.resource_type === 'duxo_file' && item.path === uploadedPath,
      );
      if (found && found.size !== job.total)
        throw new ArtifactApiError(409, 'UPLOAD_RESULT_CONFLICT');
      if (found) return fromDuxoArtifact(found);
      if (!page.has_more) throw new ArtifactApiError(404, 'UPLOADED_ARTIFACT_UNAVAILABLE');
      if (!page.next_cursor || cursors.includes(page.next_cursor))
        throw new ArtifactApiError(502, 'INVALID_UPLOAD_CURSOR');
      cursors.push(page.next_cursor);
    }
  }

  #require(jobId: string): Entry {
    const entry = this.#entries.get(jobId);
    if (!entry) throw notFound();
    entry.operation.assertCurrent();
    return entry;
  }

  #update({ job }: Entry, change: Partial<UploadJob>): void {
    Object.assign(job, change);
    this.#jobsChanged.emit();
  }

  #drop(entry: Entry): void {
    entry.abort.abort();
    if (entry.request) this.#transfers.forget(entry.request, entry.operation);
    this.#entries.delete(entry.job.id);
  }
}

function isBusy({ job, uncertain, cancelling }: Entry): boolean {
  return job.status === 'uploading' || uncertain || cancelling;
}

function check({ abort, operation, context }: Entry): void {
  abort.signal.throwIfAborted();
  operation.assertCurrent();
  context.assertCurrent();
}

/** Takes over the final state of a transfer. Throws unless it completed at the job's path. */
function accept(entry: Entry, view: TransferView): void {
  entry.uncertain = view.status === 'uncertain';
  if (entry.uncertain) throw new ArtifactApiError(409, UNCERTAIN);
  if (view.status !== 'completed')
    throw new UploadFailure(view.error?.code ?? 'UPLOAD_FAILED', view.error?.reason);
  if (view.result?.path !== entry.targetPath)
    throw new ArtifactApiError(409, 'UPLOAD_RESULT_CONFLICT');
  entry.uploadedPath = entry.targetPath;
  Object.assign(entry.job, { loaded: view.uploaded_bytes, total: view.total_bytes });
}

function describeFailure({ uncertain, abort }: Entry, error: unknown): Partial<UploadJob> {
  if (uncertain) return { status: 'failed', errorCode: UNCERTAIN, errorReason: 'uncertain' };
  if (abort.signal.aborted) return { status: 'cancelled' };
  const { code, reason } = describeUploadError(error);
  return { status: 'failed', errorCode: code, errorReason: reason };
}

function numberPath(file: string, attempt: number): string {
  const { dir, name, ext } = path.posix.parse(file);
  return attempt === 1 ? file : `${dir}/${name} (${attempt})${ext}`;
}
