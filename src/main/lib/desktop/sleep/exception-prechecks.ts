import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { Gate } from '#main/lib/config/gates/gate.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { Power } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  ExceptionPrecheckRequest,
  ExceptionPrecheckResult,
} from '#shared/exception-precheck.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const checksSchema = z.array(
  z.object({
    checkId: z.string(),
    /** A Node script in the same folder. */
    program: z.string().regex(/^[\w-]+\.mjs$/),
    cause: z.string(),
    action: z.string(),
  }),
);

const answerSchema = z.object({ isCause: z.boolean(), event: z.string().optional() });

const checkTimeLimit = 5000;
const rememberedSleeps = 20;

interface Deps {
  /** Contains the check programs and their list, `checks.json`. */
  directory: string;
  power: Pick<Power, 'onSuspending' | 'onResumed'>;
  gate: Pick<Gate<boolean>, 'get' | 'onChange'>;
  /** Whether the computer is kept awake, or is meant to be. */
  isKeptAwake: () => boolean;
  isHarmony: boolean;
  runProgram: RunProgram;
  flushLogs: () => Promise<void>;
  getLogDirectory: () => string;
  log: CategoryLogger;
}

/** Runs small programs that find out whether something outside the application made a task fail. */
export class ExceptionPrechecks {
  readonly #deps: Deps;
  readonly #sleeps: { from: number; to: number }[] = [];
  #ending = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Records when the computer sleeps, until disposed. No check runs after that. */
  registerExceptionPrechecks(): Dispose {
    this.#ending = new AbortController();
    const { power } = this.#deps;
    let suspendedAt: number | undefined;
    const stopSuspending = power.onSuspending(() => (suspendedAt = Date.now()));
    const stopResumed = power.onResumed(({ asleepSince }) => {
      this.#sleeps.push({ from: suspendedAt ?? asleepSince, to: Date.now() });
      if (this.#sleeps.length > rememberedSleeps) this.#sleeps.shift();
      suspendedAt = undefined;
    });
    return () => {
      this.#ending.abort();
      stopSuspending();
      stopResumed();
    };
  }

  /** Returns the first cause that a check finds, or undefined. A check does not outlast a change of the gate. */
  async checkExceptionBeforeDisplay(
    request: ExceptionPrecheckRequest,
    signal?: AbortSignal,
  ): Promise<ExceptionPrecheckResult | undefined> {
    if (!this.#mayRun()) return undefined;
    const gateChanged = new AbortController();
    const stopWatching = this.#deps.gate.onChange(() => gateChanged.abort());
    const signals = [gateChanged.signal, this.#ending.signal, ...(signal ? [signal] : [])];
    try {
      return await this.#findCause(request, AbortSignal.any(signals));
    } finally {
      stopWatching();
    }
  }

  async #findCause(
    request: ExceptionPrecheckRequest,
    signal: AbortSignal,
  ): Promise<ExceptionPrecheckResult | undefined> {
    const { directory, flushLogs, getLogDirectory } = this.#deps;
    await flushLogs();
    const checks = checksSchema.parse(
      JSON.parse(await readFile(path.join(directory, 'checks.json'), 'utf8')),
    );
    const input = JSON.stringify({
      ...request,
      logDirectory: getLogDirectory(),
      sleeps: this.#sleeps,
    });
    for (const { program, ...check } of checks) {
      const event = await this.#run(check.checkId, path.join(directory, program), input, signal);
      if (signal.aborted || !this.#mayRun()) return undefined;
      if (event === undefined) continue;
      const eventId = createHash('sha256').update(`${check.checkId}:${event}`).digest('hex');
      return { ...check, eventId };
    }
    return undefined;
  }

  #mayRun(): boolean {
    const { isHarmony, gate, isKeptAwake } = this.#deps;
    return !isHarmony && !this.#ending.signal.aborted && gate.get() && !isKeptAwake();
  }

  /** Returns a name of the event that the check holds responsible, if any. */
  async #run(
    checkId: string,
    program: string,
    input: string,
    signal: AbortSignal,
  ): Promise<string | undefined> {
    const { runProgram, log } = this.#deps;
    try {
      const options = { input, signal, timeout: checkTimeLimit };
      const { stdout } = await runProgram(process.execPath, [program], options);
      const { isCause, event = '' } = answerSchema.parse(JSON.parse(stdout));
      return isCause ? event : undefined;
    } catch (error) {
      log.info('Exception precheck unavailable', { checkId, error: errorMessage(error) });
      return undefined;
    }
  }
}
