import { withDeadline } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';

export interface HighlightRequest {
  code: string;
  language: string;
}

export interface HighlightAnswer {
  /** Undefined if the code is not highlighted. */
  html?: string;
  /** Leaves out the start of the worker and the wait for other code. */
  durationMs: number;
}

/** Includes the start of the worker. */
const timeoutMs = 5000;
const idleMs = 30_000;
const turns = new KeyedMutex();

let worker: Worker | undefined;
let idleTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Calls `highlight` in a thread of its own, because crafted code takes minutes. Returns no `html` if it takes too long as
 * well.
 */
export function highlightInWorker(request: HighlightRequest): Promise<HighlightAnswer> {
  return turns.run('worker', async () => {
    clearTimeout(idleTimer);
    try {
      return await withDeadline(timeoutMs, () => ask(request));
    } catch {
      endWorker();
      return { durationMs: timeoutMs };
    } finally {
      idleTimer = setTimeout(endWorker, idleMs);
    }
  });
}

function ask(request: HighlightRequest): Promise<HighlightAnswer> {
  const asked = (worker ??= new Worker(new URL('./highlight-worker.ts', import.meta.url), {
    type: 'module',
  }));
  return new Promise((resolve, reject) => {
    asked.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => resolve(data);
    asked.onerror = reject;
    asked.postMessage(request);
  });
}

function endWorker(): void {
  worker?.terminate();
  worker = undefined;
}
