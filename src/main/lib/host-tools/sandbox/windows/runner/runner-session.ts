import type { ChildProcess } from 'node:child_process';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { type ShellRequest, superviseProcess } from '#platform/agent-sdk/tools/shell-command.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AccessResponder, Decision } from '../access-responder.ts';
import {
  type AccessEvent,
  decodeVzxIpcFrames,
  encodeVzxIpcFrame,
  ipcFrameSchema,
  type VzxIpcFrame,
} from './frames.ts';
import type { VzxRunnerConfig } from './runner-config.ts';

export type ProcessRequest = Extract<VzxIpcFrame, { type: 'process_request' }>;

interface Deps {
  responder: Pick<AccessResponder, 'answerFileAccess' | 'answerProcessStart'>;
  /** Starts the program on the host if the user has listed it, and returns the report of its start. */
  startHostProgram: (request: ProcessRequest) => Promise<object> | undefined;
  /** The runner has this long to end after a request that the user did not answer. */
  expiryGraceMs: number;
  log: CategoryLogger;
}

/** Runs the runner once. Frames go to its standard input, and come back on its fourth stream. */
export class RunnerSession {
  readonly events: AccessEvent[] = [];
  expiredRequest: Decision | undefined;
  startupFailure: unknown;
  readonly #deps: Deps;
  readonly #stop = linkedAbort();
  #graceTimer: NodeJS.Timeout | undefined;
  #protocolError: Error | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async run(
    program: { file: string; args: string[]; env: Record<string, string> },
    config: VzxRunnerConfig,
    request: Omit<ShellRequest, 'command' | 'cwd' | 'env'>,
  ): ReturnType<typeof superviseProcess> {
    request.signal.throwIfAborted();
    const runner = new SupervisedProcess(program.file, program.args, {
      env: program.env,
      stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
      watchdog: request.watchdog,
      // A command may leave a server running.
      keepsGroup: true,
    });
    const { child } = runner;
    child.stdin.write(encodeVzxIpcFrame(config));
    this.#readFrames(child);
    try {
      const exit = await superviseProcess(child, {
        ...request,
        watchdog: undefined,
        signal: AbortSignal.any([request.signal, this.#stop.signal]),
      });
      if (this.#protocolError) throw this.#protocolError;
      return exit;
    } finally {
      runner.release();
      this.#stop.abort();
      clearTimeout(this.#graceTimer);
      child.stdio.forEach((stream) => stream?.destroy());
    }
  }

  #readFrames(child: ChildProcess): void {
    let received: Buffer = Buffer.alloc(0);
    const fail = (error: unknown): void => {
      this.#protocolError ??= new Error(errorMessage(error), { cause: error });
      this.#stop.abort();
    };
    const reply = (answer?: object): void => {
      if (answer) child.stdin?.write(encodeVzxIpcFrame(answer));
    };
    child.stdio[3]?.on('error', fail).on('data', (chunk: Buffer) => {
      try {
        const { frames, remainder } = decodeVzxIpcFrames(Buffer.concat([received, chunk]));
        received = remainder;
        for (const frame of frames) this.#answer(ipcFrameSchema.parse(frame)).then(reply, fail);
      } catch (error) {
        fail(error);
      }
    });
  }

  async #answer(frame: VzxIpcFrame): Promise<object | undefined> {
    const { responder, startHostProgram } = this.#deps;
    switch (frame.type) {
      case 'access_event':
        this.events.push(frame);
        return undefined;
      case 'startup_failure':
        this.startupFailure = frame.failure;
        return undefined;
      case 'access_request':
        return this.#settle(frame.requestId, responder.answerFileAccess(frame));
      case 'process_request': {
        const { requestId, imagePath } = frame;
        const started = startHostProgram(frame);
        if (started) return { type: 'host_program_started', requestId, ...(await started) };
        return this.#settle(requestId, responder.answerProcessStart(requestId, imagePath));
      }
    }
  }

  /** A request that cannot be decided is denied, and the command goes on. */
  async #settle(requestId: string, pending: Promise<Decision>): Promise<object> {
    try {
      const decision = await pending;
      if (decision.authorizationSource === 'timeout') this.#expire(decision);
      return decision;
    } catch (error) {
      return { type: 'access_decision', requestId, decision: 'deny', reason: errorMessage(error) };
    }
  }

  #expire(decision: Decision): void {
    if (this.expiredRequest || this.#stop.signal.aborted) return;
    this.expiredRequest = decision;
    const { expiryGraceMs: graceMs, log } = this.#deps;
    const { sessionId, executionId, requestId, operation, targetPath, path } = decision;
    this.#graceTimer = setTimeout(() => {
      const fields = {
        sessionId,
        executionId,
        requestId,
        operation,
        path: targetPath ?? path,
        graceMs,
      };
      log.warn('VZX execution did not finish after access request expired', fields);
      this.#stop.abort();
    }, graceMs).unref();
  }
}
