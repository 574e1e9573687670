import { copyFile, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import type { GuestDownload } from './api.ts';

interface WillBegin {
  guid: string;
  frameId: string;
  url: string;
  suggestedFilename: string;
}

interface Progress {
  guid: string;
  totalBytes: number;
  receivedBytes: number;
  state: 'inProgress' | 'completed' | 'canceled';
}

interface Deps {
  /** Receives the files until they are complete. */
  directory: string;
  findGuest: (frameId: string) => number | null;
  log: CategoryLogger;
}

type Outcome = Awaited<GuestDownload['finished']>;

interface Running {
  progress: Emitter<{ receivedBytes: number; totalBytes: number | null }>;
  end: (state: 'completed' | 'canceled') => void;
}

/** Hands the downloads of a browser to the application, which decides where they go. */
export class GuestDownloads {
  readonly #deps: Deps;
  readonly #started = new Emitter<GuestDownload>();
  readonly #running = new Map<string, Running>();
  #isPrepared = false;

  readonly onDownload = this.#started.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the browser is still receiving a file. */
  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  async watch(pipe: BrowserPipe): Promise<void> {
    pipe.onEvent(({ method, params, sessionId }) => {
      // Pages repeat these events in their own sessions.
      if (sessionId) return;
      if (method === 'Browser.downloadWillBegin') this.#begin(pipe, params as WillBegin);
      if (method === 'Browser.downloadProgress') this.#proceed(params as Progress);
    });
    pipe.onClosed(() => {
      for (const { end } of this.#running.values()) end('canceled');
    });
    // A crash leaves unfinished files behind.
    if (!this.#isPrepared) await rm(this.#deps.directory, { recursive: true, force: true });
    this.#isPrepared = true;
    await mkdir(this.#deps.directory, { recursive: true, mode: 0o700 });
    await pipe.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: this.#deps.directory,
      eventsEnabled: true,
    });
  }

  #begin(pipe: BrowserPipe, { guid, frameId, url, suggestedFilename }: WillBegin): void {
    const progress: Running['progress'] = new Emitter();
    const file = path.join(this.#deps.directory, guid);
    let place: Promise<string | null> | undefined;
    let isCancelled = false;
    const cancel = (): void => {
      isCancelled = true;
      pipe.send('Browser.cancelDownload', { guid }).catch(ignoreGone);
    };
    const received = new Promise<'completed' | 'canceled'>((end) => {
      this.#running.set(guid, { progress, end });
    });
    const finish = async (): Promise<Outcome> => {
      const state = await received;
      this.#running.delete(guid);
      try {
        const target = await place;
        if (!target || isCancelled) return 'cancelled';
        if (state === 'canceled') return 'failed';
        await moveFile(file, target);
        return 'completed';
      } catch (error) {
        this.#deps.log.warn('A download could not be stored', { code: errorCode(error) });
        return 'failed';
      } finally {
        await rm(file, { force: true });
      }
    };
    this.#started.emit({
      id: guid,
      guestId: this.#deps.findGuest(frameId),
      url,
      fileName: path.basename(suggestedFilename.replaceAll('\\', '/')) || 'download',
      onProgress: progress.on,
      finished: finish(),
      saveTo(wanted) {
        place = Promise.resolve(wanted);
        place.then((target) => target ?? cancel(), cancel);
      },
      cancel,
    });
    if (!place) cancel();
  }

  #proceed({ guid, state, receivedBytes, totalBytes }: Progress): void {
    const running = this.#running.get(guid);
    running?.progress.emit({ receivedBytes, totalBytes: totalBytes > 0 ? totalBytes : null });
    if (state !== 'inProgress') running?.end(state);
  }
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    // Another disk.
    if (errorCode(error) !== 'EXDEV') throw error;
    await copyFile(from, to);
  }
}
