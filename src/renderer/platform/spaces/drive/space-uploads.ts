import { pathOfFile } from '#renderer/platform/desktop/local-file.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { driveChildPath, driveFileName } from '#shared/spaces/drive-paths.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { DriveUploadJob } from '#shared/spaces/transfers.ts';
import { spaceFailureText } from '../failure-text.ts';
import {
  createSpaceLocalArtifactUploadApi,
  type SpaceLocalArtifactUploadApi,
} from './local-artifact-uploads.ts';
import { sendFileBytes } from './send-file-bytes.ts';

/** An upload as the page lists it. */
export interface SpaceUpload extends Pick<
  DriveUploadJob,
  'id' | 'name' | 'status' | 'loaded' | 'total'
> {
  /** Why it has failed, in words. */
  reason?: string;
}

interface Deps {
  drive: RpcApi['collaborationSpace']['drive'];
  context: SpaceDriveContext;
  /** Called with the name under which a file has arrived, which differs if its own was taken. */
  onArrived: (name: string, arrivedAs: string) => void;
}

interface Entry {
  upload: SpaceUpload;
  /** Ends a running upload, or forgets one that has failed. */
  stop: () => void;
}

/** The uploads of the user into one space. They go on while the page shows something else. */
export class SpaceUploads {
  readonly #deps: Deps;
  readonly #jobs: SpaceLocalArtifactUploadApi;
  readonly #changed = new Emitter();
  #entries: readonly Entry[] = [];
  #shown: readonly SpaceUpload[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#jobs = createSpaceLocalArtifactUploadApi(deps);
  }

  readonly subscribe = this.#changed.on;

  /** Returns the uploads that are running or have failed. */
  readonly list = (): readonly SpaceUpload[] => this.#shown;

  /** Uploads a file that the user has chosen or dropped. */
  async addFile(directory: string, file: File): Promise<void> {
    const path = await pathOfFile(file);
    if (path === undefined) {
      void this.#sendBytes(driveChildPath(directory, file.name), file);
      return;
    }
    const { drive, context } = this.#deps;
    this.#follow(await drive.startFileUpload.mutate({ context, directory, path }));
  }

  /** Uploads a file that a task has made on this computer. */
  async addLocalArtifact(resourceId: string): Promise<void> {
    this.#follow(await this.#jobs.start(this.#deps.context, resourceId));
  }

  /** Cancels a running upload, or takes a failed one off the list. */
  remove(id: string): void {
    this.#entries.find(({ upload }) => upload.id === id)?.stop();
    this.#update(id, undefined);
  }

  /** Ends all uploads, for example because the user no longer belongs to the space. */
  dispose(): void {
    for (const { upload } of this.#entries) this.remove(upload.id);
  }

  #follow(job: DriveUploadJob): void {
    const { context, onArrived } = this.#deps;
    const stop = (): void => {
      unwatch();
      void this.#jobs
        .cancel(context, job.id)
        .then(() => this.#jobs.dismiss(context, job.id))
        // It has ended with the account.
        .catch(() => {});
    };
    this.#update(job.id, { upload: job, stop });
    const unwatch = this.#jobs.watch(context, job.id, (current) => {
      const isGone = current.status === 'completed' || current.status === 'cancelled';
      const reason = spaceFailureText({ code: current.errorCode });
      this.#update(job.id, isGone ? undefined : { upload: { ...current, reason }, stop });
      if (current.status === 'completed') onArrived(job.name, driveFileName(current.path));
    });
  }

  async #sendBytes(path: string, file: File): Promise<void> {
    const controller = new AbortController();
    const { signal } = controller;
    const { name, size: total } = file;
    let upload: SpaceUpload = {
      id: crypto.randomUUID(),
      name,
      status: 'uploading',
      loaded: 0,
      total,
    };
    const show = (change: Partial<SpaceUpload>): void => {
      upload = { ...upload, ...change };
      if (!signal.aborted) this.#update(upload.id, { upload, stop: () => controller.abort() });
    };
    show({});
    try {
      const arrivedAt = await sendFileBytes({ ...this.#deps, path }, file, {
        signal,
        onSent: (bytes) => show({ loaded: upload.loaded + bytes }),
      });
      this.#update(upload.id, undefined);
      this.#deps.onArrived(name, driveFileName(arrivedAt));
    } catch (error) {
      show({ status: 'failed', reason: spaceFailureText(error) });
    }
  }

  #update(id: string, entry: Entry | undefined): void {
    const index = this.#entries.findIndex(({ upload }) => upload.id === id);
    if (entry) {
      this.#entries = index < 0 ? [...this.#entries, entry] : this.#entries.with(index, entry);
    } else if (index >= 0) this.#entries = this.#entries.toSpliced(index, 1);
    this.#shown = this.#entries.map(({ upload }) => upload);
    this.#changed.emit();
  }
}
