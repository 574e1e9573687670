import path from 'node:path';
import {
  workbenchOfferSchema,
  type WorkbenchOffer,
  type WorkbenchRequests,
} from '#platform/app-runtime/workbench/protocol.ts';
import {
  type ConfinedWorker,
  startConfinedWorker,
} from '#platform/confined-worker/confined-worker.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { longestTimerMs, waitAtMost } from '#shared/async/deadline.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { GuestSecurityPolicy } from '../packages/types.ts';
import { compileHookMatcher } from './sdk-hooks.ts';

/** Serves what the code of a package asks for. */
export type RuntimeHost = (method: string, params: unknown) => unknown;

export interface RunnerOptions {
  /** The package, which its code sees read-only. */
  readonly packageRoot: string;
  /** The real path of the code, below `packageRoot`. */
  readonly bundle: string;
  readonly exportName: string;
  readonly limits: GuestSecurityPolicy['resourceLimits'];
  /** The folder with our own program, which loads the code. */
  readonly programs: string;
  readonly bubblewrap?: string;
  readonly answer: RuntimeHost;
  readonly onOutput: (text: string) => void;
  /** Throws once the identity that the package works for has left. */
  readonly assertCurrent: () => void;
}

const teardownMs = 3000;
const exitMs = 3000;
const maxErrorLength = 2000;

/** Limits how long a request may take. The time in which the user is being asked does not count. */
export class RequestClock {
  readonly #timeout = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #leftMs: number;
  #startedAt = 0;
  #questions = 0;

  constructor(timeoutMs: number) {
    this.#leftMs = timeoutMs;
    this.#start();
  }

  /** Aborts when the time is up. */
  get signal(): AbortSignal {
    return this.#timeout.signal;
  }

  async pauseWhile<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    if (this.#questions === 0) {
      this.stop();
      this.#leftMs -= performance.now() - this.#startedAt;
    }
    this.#questions += 1;
    try {
      return await question();
    } finally {
      this.#questions -= 1;
      if (this.#questions === 0) this.#start();
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #start(): void {
    this.#startedAt = performance.now();
    this.#timer = setTimeout(() => this.#timeout.abort(), this.#leftMs).unref();
  }
}

/** The process in which the code of one workbench package runs. A new process needs a new runner. */
export class VadavorIsolatedRuntimeRunner {
  readonly #options: RunnerOptions;
  #worker: ConfinedWorker | undefined;
  #closing: Promise<void> | undefined;
  #isReady = false;
  /** The end of what the process has printed, which says why it ended. */
  #output = '';

  constructor(options: RunnerOptions) {
    this.#options = options;
  }

  get pid(): number | undefined {
    return this.#worker?.pid;
  }

  /** Starts the process and returns what the package offers. A process that fails to start is ended. */
  async start(onExit: () => void): Promise<WorkbenchOffer> {
    const { packageRoot, bundle, exportName, limits, programs, answer, onOutput } = this.#options;
    const file = path.relative(packageRoot, bundle).split(path.sep).join('/');
    const worker = await startConfinedWorker({
      folder: packageRoot,
      program: {
        folder: programs,
        file: 'uvt-workbench-bootstrap.mjs',
        arguments: [`/app/${file}`, exportName, String(limits.memoryWarningMb)],
      },
      bubblewrap: this.#options.bubblewrap,
      answer,
      onOutput: (text, stream) => {
        if (stream === 'stderr') this.#output = (this.#output + text).slice(-maxErrorLength);
        onOutput(text);
      },
    });
    if (this.#closing) {
      worker.stop();
      throw new Error('Isolated runtime closed');
    }
    this.#worker = worker;
    void worker.exited.then(() => {
      if (this.#worker === worker) this.#worker = undefined;
      onExit();
    });
    try {
      const offer = await this.#waitForReady();
      this.#options.assertCurrent();
      const checked = workbenchOfferSchema.parse(offer);
      // An invalid one would fail every tool call.
      for (const { matcher } of checked.hooks) compileHookMatcher(matcher);
      this.#isReady = true;
      return checked;
    } catch (error) {
      await this.close();
      throw error;
    }
  }

  async #waitForReady(): Promise<unknown> {
    const { startupTimeoutMs } = this.#options.limits;
    try {
      return await this.request('runtime.ensure', null, new RequestClock(startupTimeoutMs));
    } catch (error) {
      if (hasErrorCode(error, 'INVOCATION_TIMEOUT')) {
        throw new CodedError('ENSURE_RUNTIME_TIMEOUT', {
          message: `Isolated runtime startup timeout after ${startupTimeoutMs}ms`,
        });
      }
      if (!hasErrorCode(error, 'WORKER_EXITED')) throw error;
      throw new Error(`Isolated runtime ended while it started: ${this.#output.trim()}`);
    }
  }

  /** Sends a request to the code of the package. `onTimeout` runs if it does not answer in time. */
  async request<Method extends keyof WorkbenchRequests>(
    method: Method,
    params: WorkbenchRequests[Method],
    clock = new RequestClock(this.#options.limits.toolTimeoutMs),
    onTimeout?: () => void,
  ): Promise<unknown> {
    const worker = this.#worker;
    if (!worker) throw new Error('Isolated runtime is not running');
    try {
      return await untilAborted(worker.peer.call(method, params, longestTimerMs), clock.signal);
    } catch (error) {
      // Its connection closes first. Whoever calls again must get a new process.
      if (hasErrorCode(error, 'WORKER_EXITED')) await waitAtMost(exitMs, worker.exited);
      if (!clock.signal.aborted) throw error;
      onTimeout?.();
      const message = `Isolated runtime request timeout: ${method}`;
      throw new CodedError('INVOCATION_TIMEOUT', { message });
    } finally {
      clock.stop();
    }
  }

  /** Tells the code of the package that its call is over. Code that goes on regardless is ended with its process. */
  cancel(callId: string, reason?: unknown): void {
    const text = reason === undefined ? undefined : errorMessage(reason);
    this.#worker?.peer.notify('calls.cancel', { callId, reason: text });
  }

  /** Ends the process. The code may first put its work away, for a short time. */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    const worker = this.#worker;
    if (!worker) return;
    // Code that has not even started cannot have anything to put away.
    if (this.#isReady) {
      const clock = new RequestClock(teardownMs);
      await this.request('runtime.teardown', null, clock).catch(() => {});
    }
    this.#worker = undefined;
    worker.stop();
    let hasExited = false;
    await waitAtMost(
      exitMs,
      worker.exited.then(() => void (hasExited = true)),
    );
    if (!hasExited) throw new Error('Isolated runtime did not exit');
  }
}
