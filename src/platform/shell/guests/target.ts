import { delay } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { type BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import { type GuestReport, pageScript, reportBinding, reportWorld } from './page-script.ts';

/** Events carry many fields; each listener names those that it reads. */
type Listener = (params: never) => void;

/** Speaks with one page or frame process of the guests' browser. */
export class GuestTarget {
  readonly targetId: string;
  readonly sessionId: string;
  readonly pipe: BrowserPipe;
  readonly #listeners = new Map<string, Set<Listener>>();

  constructor(pipe: BrowserPipe, ids: { targetId: string; sessionId: string }) {
    this.pipe = pipe;
    this.targetId = ids.targetId;
    this.sessionId = ids.sessionId;
  }

  send<Result = unknown>(method: string, params?: object): Promise<Result> {
    return this.pipe.send<Result>(method, params, this.sessionId);
  }

  on<Params>(method: string, listener: (params: Params) => void): Dispose {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners.add(listener as Listener));
    return () => void listeners.delete(listener as Listener);
  }

  receive(method: string, params: unknown): void {
    for (const listener of Array.from(this.#listeners.get(method) ?? [])) listener(params as never);
  }

  async close(): Promise<void> {
    await this.pipe.send('Target.closeTarget', { targetId: this.targetId });
  }

  /** Evaluates an expression in the main frame. */
  evaluate(expression: string, options: object = {}): Promise<unknown> {
    return this.pipe.evaluate(expression, this.sessionId, options);
  }
}

interface FrameHooks {
  /** Adds listeners and sends the frame's own settings, without waiting for them. */
  prepare: (frame: GuestTarget) => Promise<unknown>[];
  report: (report: GuestReport) => void;
}

/** Sets up a page, and each frame in it that gets a process of its own, before its first script runs. */
export async function equipFrame(frame: GuestTarget, hooks: FrameHooks): Promise<void> {
  frame.on<{ target: GuestTarget }>('frameAttached', ({ target }) => {
    equipFrame(target, hooks).catch(ignoreGone);
  });
  frame.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === reportBinding) hooks.report(JSON.parse(payload) as GuestReport);
  });
  // The page holds still until the last command, so that none of them may be awaited before it.
  await Promise.all([
    frame.send('Page.enable'),
    // Without it the browser does not deliver the calls of a binding.
    frame.send('Runtime.enable'),
    frame.send('Runtime.addBinding', { name: reportBinding, executionContextName: reportWorld }),
    frame.send('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript,
      worldName: reportWorld,
    }),
    ...hooks.prepare(frame),
    frame.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }, { exclude: true }],
    }),
    frame.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

/**
 * Watches the first document of a window that a page has opened. If both have the same origin, the document takes over
 * the script worlds of the empty page before it, and the browser runs no new scripts in them.
 */
export function watchFirstDocument(target: GuestTarget): void {
  const stop = target.on('Page.domContentEventFired', () => {
    stop();
    const world = { frameId: target.targetId, worldName: reportWorld };
    target
      .send<{ executionContextId: number }>('Page.createIsolatedWorld', world)
      .then(({ executionContextId: contextId }) => target.evaluate(pageScript, { contextId }))
      .catch(ignoreGone);
  });
}

/** A page that is still open after so many requests has hung. */
const maxCloseRequests = 50;

/** Closes a page without asking it. */
export async function closeTarget(target: GuestTarget): Promise<void> {
  const gone = new AbortController();
  target.on('detached', () => gone.abort());
  target.on<{ type: string }>('Page.javascriptDialogOpening', () => {
    target.send('Page.handleJavaScriptDialog', { accept: true }).catch(ignoreGone);
  });
  for (let requests = 0; !gone.signal.aborted; requests++) {
    // The browser waits for a page whose script never returns. Its process dies before it can reply.
    if (requests === maxCloseRequests) void target.send('Page.crash').catch(ignoreGone);
    try {
      await target.close();
    } catch (error) {
      // The page or its whole browser has gone by itself.
      ignoreGone(error);
      return;
    }
    // Repeat the request, because a page that is navigating drops it.
    await delay(300, gone.signal).catch(() => {});
  }
}
