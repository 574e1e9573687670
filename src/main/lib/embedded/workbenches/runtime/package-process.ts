import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { AppRecords } from '#main/lib/apps/data/app-records.ts';
import type { PageLogLine } from '#main/lib/mcp/servers/pool-client.ts';
import type {
  WorkbenchOffer,
  WorkbenchRequests,
} from '#platform/app-runtime/workbench/protocol.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GuestSecurityPolicy } from '../packages/types.ts';
import {
  RequestClock,
  type RunnerOptions,
  type RuntimeHost,
  VadavorIsolatedRuntimeRunner,
} from './isolated-runner.ts';
import { VadavorLogIngress } from './runtime-logs.ts';

/** A process that nobody has called for this long ends. The next call starts it again. */
const idleMs = 5 * 60_000;

/** What is known of a running call of a package's tool or hook. */
export interface ActiveCall {
  /** The name of the package, as users know it. */
  readonly requester: string;
  readonly subChatId: string;
  readonly toolName: string;
  readonly toolUseId?: string;
  readonly input: Record<string, unknown>;
  readonly signal: AbortSignal;
  readonly onProgress?: (chunk: unknown) => void;
  /** Applies if it is shorter than the time that every call has. */
  readonly timeoutMs?: number;
}

export interface PackageIdentity {
  readonly vadavorId: string;
  readonly serverName: string;
}

/** What packages reach through the host, besides their own records. */
export interface RuntimeServices {
  readonly confirm: (
    call: ActiveCall,
    payload: unknown,
  ) => Promise<{ approved: boolean; message?: string }>;
  readonly fetchOpenApi: (request: unknown, policy: GuestSecurityPolicy) => Promise<unknown>;
  readonly fetchWeb: (request: unknown, policy: GuestSecurityPolicy) => Promise<unknown>;
  /** The next two act on sites that the package's own pages show. */
  readonly executeInFrames: (
    owner: PackageIdentity,
    origin: string,
    code: string,
  ) => Promise<unknown>;
  readonly listFrameOrigins: (owner: PackageIdentity) => string[];
}

interface Options extends PackageIdentity, Omit<RunnerOptions, 'answer' | 'onOutput' | 'limits'> {
  readonly policy: GuestSecurityPolicy;
  /** Where the package's records are, and nothing else. */
  readonly dataDirectory: string;
  readonly services: RuntimeServices;
  readonly runInIdentity: <Result>(work: () => Result) => Result;
  readonly log: CategoryLogger;
}

const callIdSchema = z.object({ callId: z.string() });
const chunkSchema = callIdSchema.extend({ chunk: z.unknown().optional() });
const scriptSchema = z.object({ origin: z.string().max(2048), code: z.string() });
const confirmationSchema = callIdSchema.extend({ payload: z.unknown().optional() });

/** Runs the code of a package while somebody uses it. */
export class PackageProcess {
  readonly #options: Options;
  readonly #logs: VadavorLogIngress;
  readonly #calls = new Map<string, { call: ActiveCall; clock: RequestClock }>();
  readonly #questions = new KeyedMutex();
  #running: { runner: VadavorIsolatedRuntimeRunner; offer: Promise<WorkbenchOffer> } | undefined;
  #records: AppRecords | undefined;
  #idle: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(options: Options) {
    this.#options = options;
    this.#logs = new VadavorLogIngress(options, options.log);
  }

  /** Returns the id of the process, if it runs. */
  get pid(): number | undefined {
    return this.#running?.runner.pid;
  }

  /** Starts the process unless it runs, and returns what the package offers. */
  async start(): Promise<WorkbenchOffer> {
    return (await this.#ensure()).offer;
  }

  /** Calls a tool or a hook. The call ends with the signal, even if the package does not notice. */
  async call<Method extends 'tools.call' | 'hooks.run'>(
    method: Method,
    params: Omit<WorkbenchRequests[Method], 'callId'>,
    call: ActiveCall,
  ): Promise<unknown> {
    const { signal, timeoutMs = Infinity } = call;
    signal.throwIfAborted();
    const callId = randomUUID();
    let cancel = (): void => {};
    try {
      const { runner } = await untilAborted(this.#ensure(), signal);
      cancel = () => runner.cancel(callId, signal.reason);
      signal.addEventListener('abort', cancel, { once: true });
      const { toolTimeoutMs } = this.#options.policy.resourceLimits;
      const clock = new RequestClock(Math.min(timeoutMs, toolTimeoutMs));
      this.#calls.set(callId, { call, clock });
      const request = { ...params, callId } as WorkbenchRequests[Method];
      return await untilAborted(runner.request(method, request, clock, cancel), signal);
    } finally {
      signal.removeEventListener('abort', cancel);
      this.#calls.delete(callId);
      this.#rest();
    }
  }

  async request<Method extends 'resources.read' | 'views.message'>(
    method: Method,
    params: WorkbenchRequests[Method],
  ): Promise<unknown> {
    const { runner } = await this.#ensure();
    return runner.request(method, params).finally(() => this.#rest());
  }

  /** Logs what a page of the package reports. */
  writePageLog(line: PageLogLine): void {
    this.#logs.write(line, 'iframe');
  }

  /** Ends the process for good. */
  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#stop();
    this.#records?.close();
    this.#records = undefined;
  }

  async #ensure(): Promise<{ runner: VadavorIsolatedRuntimeRunner; offer: WorkbenchOffer }> {
    clearTimeout(this.#idle);
    if (this.#isClosed) throw new Error('Isolated runtime closed');
    this.#running ??= this.#start();
    const { runner, offer } = this.#running;
    return { runner, offer: await offer };
  }

  #start(): { runner: VadavorIsolatedRuntimeRunner; offer: Promise<WorkbenchOffer> } {
    const runner = new VadavorIsolatedRuntimeRunner({
      ...this.#options,
      limits: this.#options.policy.resourceLimits,
      answer: (method, params) => this.#options.runInIdentity(() => this.#answer(method, params)),
      onOutput: (text) => this.#logs.writeOutput(text),
    });
    const forget = (): void => {
      if (this.#running?.runner === runner) this.#running = undefined;
    };
    const offer = runner.start(forget);
    offer.then(() => this.#rest(), forget);
    return { runner, offer };
  }

  #rest(): void {
    clearTimeout(this.#idle);
    if (this.#calls.size > 0 || this.#isClosed) return;
    this.#idle = setTimeout(() => {
      this.#stop().catch(() => {});
    }, idleMs).unref();
  }

  async #stop(): Promise<void> {
    clearTimeout(this.#idle);
    const running = this.#running;
    this.#running = undefined;
    await running?.runner.close();
  }

  readonly #answer: RuntimeHost = (method, params) => {
    const { policy, services } = this.#options;
    if (method === 'logging.write') return this.#logs.write(params);
    // Code that puts its work away while another account signs in must not act for that account.
    this.#options.assertCurrent();
    switch (method) {
      case 'permissions.toolConfirmationChunk': {
        const { callId, chunk } = chunkSchema.parse(params);
        return this.#calls.get(callId)?.call.onProgress?.(chunk);
      }
      case 'permissions.awaitApproval':
        // A call reaches the package only once it has been approved.
        this.#findCall(params);
        return { approved: true };
      case 'permissions.requestConfirmation': {
        const { payload } = confirmationSchema.parse(params);
        const { call, clock } = this.#findCall(params);
        // Code that asks many questions at once would cover the conversation with them.
        return clock.pauseWhile(() =>
          this.#questions.run(call.subChatId, () => services.confirm(call, payload)),
        );
      }
      case 'data.read':
      case 'data.write':
        this.#records ??= new AppRecords(this.#options.dataDirectory, () => {});
        return this.#records.handle(method.slice('data.'.length), params);
      case 'organization.fetch':
        return services.fetchOpenApi(params, policy);
      case 'frames.execute': {
        const { origin, code } = scriptSchema.parse(params);
        return services.executeInFrames(this.#options, origin, code);
      }
      case 'frames.list':
        return services.listFrameOrigins(this.#options);
      case 'network.fetch':
        return services.fetchWeb(params, policy);
      default:
        throw new Error(`Unknown request: ${method}`);
    }
  };

  #findCall(params: unknown): { call: ActiveCall; clock: RequestClock } {
    const found = this.#calls.get(callIdSchema.parse(params).callId);
    if (!found) throw new Error('The call is over');
    return found;
  }
}
