import { AsyncResource } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type BrowserRun, enqueueBrowserProgress, type RunProgress } from './browser-progress.ts';
import { listenForCallbacks } from './callback-socket.ts';
import {
  buildPrompt,
  buildSystemPrompt,
  decisionRequestSchema,
  normalizeResponseFormat,
} from './decision-model.ts';
import {
  describeCallbackFrame,
  normalizePartialSummary,
  normalizeScreenshotPayload,
} from './reports.ts';

export const automationInputSchema = z.strictObject({
  task: z.string().trim().min(1).max(20_000).describe('What to do in the browser, in full'),
  start_url: z
    .url({ protocol: /^https?$/ })
    .optional()
    .describe('The page to begin with'),
});

/** Hands tasks to the system's browser, which reports back over the socket. */
export interface SystemBrowserBridge {
  start(task: {
    runId: string;
    task: string;
    startUrl: string | undefined;
    callbackSocket: string;
  }): Promise<void>;
  cancel(runId: string): Promise<void>;
}

interface AutomationRequest {
  input: z.infer<typeof automationInputSchema>;
  subChatId: string;
  /** The turn that the browser's questions to the model are billed to. */
  turnId: string;
  signal: AbortSignal;
  reportProgress?: (progress: RunProgress) => Promise<void> | void;
}

export interface AutomationResult {
  ok: boolean;
  status: 'completed' | 'failed' | 'cancelled' | 'busy';
  summary?: string;
  pageUrl?: string;
  errorCode?: string;
  errorMessage?: string;
}

interface Deps {
  bridge: SystemBrowserBridge;
  socketPath: () => string;
  /** Answers a question of the browser about its next step. */
  askModel: (question: {
    systemPrompt: string;
    prompt: string;
    subChatId: string;
    turnId: string;
    signal: AbortSignal;
  }) => Promise<string>;
  log: CategoryLogger;
  timeoutMs?: number;
}

const frameSchema = z.object({
  method: z.string(),
  requestId: z.string().optional(),
  params: z.looseObject({ runId: z.string() }),
});
const finishedSchema = z.looseObject({
  ok: z.boolean(),
  summary: z.unknown().optional(),
  errorCode: z.string().optional(),
  errorMessage: z.string().optional(),
});

const cancelled: AutomationResult = {
  ok: false,
  status: 'cancelled',
  errorCode: 'BROWSER_AUTOMATION_CANCELLED',
  errorMessage: 'browser automation was cancelled',
};

/** Has the system's browser carry out tasks, one at a time. */
export class HarmonyBrowserAutomation {
  readonly #deps: Deps;
  #isBusy = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async runHarmonyBrowserAutomation(request: AutomationRequest): Promise<AutomationResult> {
    if (request.signal.aborted) return cancelled;
    if (this.#isBusy) {
      return {
        ok: false,
        status: 'busy',
        errorCode: 'BROWSER_AUTOMATION_BUSY',
        errorMessage: 'browser automation is already running',
      };
    }
    this.#isBusy = true;
    try {
      return await this.#runBrowserAutomation(request);
    } finally {
      this.#isBusy = false;
    }
  }

  async #runBrowserAutomation(request: AutomationRequest): Promise<AutomationResult> {
    const { bridge, socketPath, log, timeoutMs = 15 * 60_000 } = this.#deps;
    const run: BrowserRun = {
      runId: randomUUID(),
      reportProgress: request.reportProgress,
      progressSequence: 0,
      screenshotCount: 0,
      progressQueue: Promise.resolve(),
    };
    const { runId } = run;
    const callbackSocket = socketPath();
    const ended = new AbortController();
    const signal = AbortSignal.any([request.signal, ended.signal, AbortSignal.timeout(timeoutMs)]);
    let finish: (result: AutomationResult) => void = () => {};
    const result = new Promise<AutomationResult>((resolve) => (finish = resolve));
    signal.addEventListener('abort', () => finish(cancelled));
    const callbacks = new RunCallbacks({ ...this.#deps, run, request, signal, finish });
    const close = await listenForCallbacks(
      callbackSocket,
      // A connection would otherwise lose the identity of the call.
      AsyncResource.bind(
        (text: string, answer: (message: object) => void) => void callbacks.receive(text, answer),
      ),
      log,
    );
    try {
      const { task, start_url: startUrl } = request.input;
      await bridge.start({ runId, task, startUrl, callbackSocket });
      const outcome = await result;
      if (outcome === cancelled) {
        await bridge.cancel(runId).catch((error: unknown) => {
          const fields = { runId, error: errorMessage(error) };
          log.warn('Failed to cancel the browser automation', fields);
        });
      }
      await run.progressQueue;
      return outcome;
    } catch (error) {
      const fields = { errorCode: 'BROWSER_AUTOMATION_FAILED', errorMessage: errorMessage(error) };
      log.error('Harmony browser automation failed', { runId, ...fields });
      return { ok: false, status: 'failed', ...fields };
    } finally {
      ended.abort();
      await close();
    }
  }
}

interface CallbackDeps extends Pick<Deps, 'askModel' | 'log'> {
  run: BrowserRun;
  request: AutomationRequest;
  signal: AbortSignal;
  finish: (result: AutomationResult) => void;
}

/** Handles what the browser reports about one run. */
class RunCallbacks {
  readonly #deps: CallbackDeps;
  /** The latest summary, for a run that ends without one. */
  #summary = '';
  #pageUrl: string | undefined;

  constructor(deps: CallbackDeps) {
    this.#deps = deps;
  }

  async receive(text: string, answer: (message: object) => void): Promise<void> {
    const { run, log } = this.#deps;
    const frame = frameSchema.safeParse(parseJson(text)).data;
    log.debug('Harmony browser callback', describeCallbackFrame(text, run.runId));
    if (frame?.params.runId !== run.runId) return;
    const { method, requestId, params } = frame;
    switch (method) {
      case 'progress':
        this.#report(params.message);
        return;
      case 'screenshot':
        this.#noteScreenshot(params);
        return;
      case 'partial_summary':
        this.#summary = normalizePartialSummary(params.summary, this.#summary);
        this.#report(this.#summary);
        return;
      case 'query_model':
        answer({ requestId, ...(await this.#decide(params)) });
        return;
      case 'finished':
        this.#finish(params);
        return;
      default:
        if (requestId) answer({ requestId, error: { status: 404, message: 'Unknown method' } });
    }
  }

  #report(message: unknown): void {
    if (typeof message !== 'string') return;
    const { run, log } = this.#deps;
    enqueueBrowserProgress(run, message, log).catch(() => {
      // It has been logged, and the run goes on without it.
    });
  }

  #noteScreenshot(payload: unknown): void {
    const { run } = this.#deps;
    const screenshot = normalizeScreenshotPayload(payload, run.runId);
    if (!screenshot) return;
    run.screenshotCount += 1;
    this.#pageUrl = screenshot.pageUrl ?? this.#pageUrl;
    this.#report(screenshot.caption ?? screenshot.pageTitle ?? '');
  }

  async #decide(params: unknown): Promise<object> {
    const { askModel, request, signal } = this.#deps;
    try {
      const { messages, response_format: format } = decisionRequestSchema.parse(params);
      const question = { messages, responseFormat: normalizeResponseFormat(format) };
      const text = await askModel({
        systemPrompt: buildSystemPrompt(question),
        prompt: buildPrompt(question),
        subChatId: request.subChatId,
        turnId: request.turnId,
        signal,
      });
      return { result: { text } };
    } catch (error) {
      const hasStatus = error instanceof Error && 'status' in error;
      const status = hasStatus && typeof error.status === 'number' ? error.status : 500;
      return { error: { status, message: errorMessage(error) } };
    }
  }

  #finish(params: unknown): void {
    const { data } = finishedSchema.safeParse(params);
    const summary = normalizePartialSummary(data?.summary, this.#summary);
    const isDone = data?.ok === true;
    this.#deps.finish({
      ok: isDone,
      status: isDone ? 'completed' : 'failed',
      ...(summary && { summary }),
      ...(this.#pageUrl && { pageUrl: this.#pageUrl }),
      ...(!isDone && {
        errorCode: data?.errorCode ?? 'BROWSER_AUTOMATION_FAILED',
        errorMessage: data?.errorMessage ?? 'The browser could not finish the task',
      }),
    });
  }
}
