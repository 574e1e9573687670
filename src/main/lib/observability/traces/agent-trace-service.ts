import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Attributes } from './attributes.ts';
import type { EngineProcessGrant } from './receiver/engine-endpoint.ts';
import type { ModelRequestTrace } from './receiver/model-request.ts';
import type { TurnInput } from './receiver/trace-turn.ts';
import type { AgentTurnTrace, OtlpAgentTraceRuntime } from './trace-runtime.ts';
import {
  executionIdentityScope,
  resolveExecutionIdentity,
  resolveTraceScope,
  type ScopeSources,
  type TraceEnvironment,
  type TraceScope,
} from './trace-scope.ts';
import type { TraceExporterOptions } from './types.ts';

const defaultCooldownMs = 60_000;

/** What the service needs of the areas above it. */
export interface TraceSources extends ScopeSources {
  readEnvironment: () => TraceEnvironment;
  fetch: TraceExporterOptions['fetch'];
  getJournalDirectory: () => string;
  /** Returns the conversation to which an engine's session belongs. */
  findConversation: (sessionId: string) => string | undefined;
}

/** The runtime whose journal is being made usable. */
interface JournalPreparation {
  scopeKey: string;
  runtime: OtlpAgentTraceRuntime;
}

/** The turn that a model request or a prompt belongs to. */
export type TurnReference = Pick<TurnInput, 'conversationId' | 'turnId'>;

/**
 * Traces agent turns once somebody has named a collector. Until then it loads nothing and opens no connection. Each
 * trace scope has a runtime of its own, which is retired when the address, the identity or the policy changes.
 */
export class LazyOtlpAgentTraceProvider {
  readonly #log: CategoryLogger;
  readonly #runtimes = new Map<string, OtlpAgentTraceRuntime>();
  readonly #opening = new Map<string, Promise<OtlpAgentTraceRuntime>>();
  /** The runtimes that are ending, by their scopes. */
  readonly #retirements = new Map<string, Promise<void>>();
  readonly #openTurns = new Map<string, { turn: TurnReference; trace: AgentTurnTrace }>();
  #sources: TraceSources | undefined;
  #resolved: { inputs: readonly unknown[]; scope: TraceScope | undefined } | undefined;
  #preparation: JournalPreparation | undefined;
  #recoveryTimer: NodeJS.Timeout | undefined;

  constructor(log = createCategoryLogger('AgentTrace')) {
    this.#log = log;
  }

  /** Opens the service until disposed. */
  connect(sources: TraceSources): AsyncDispose {
    this.#sources = sources;
    this.resume();
    return () => this.#close();
  }

  /** Delivers what an earlier run of the application has left, if an address is named. */
  resume(): void {
    this.#findRuntime().then(
      (runtime) => runtime?.receiver.schedule(),
      (error: unknown) => {
        this.#log.warn('Failed to resume tracing', { error: errorMessage(error) });
      },
    );
  }

  /** Opens the trace of a turn. Returns undefined if turns are not traced. It never throws. */
  async openTurn(input: TurnInput, startedAtMs = Date.now()): Promise<AgentTurnTrace | undefined> {
    try {
      const runtime = await this.#findRuntime();
      const trace = runtime?.openTurn(input, startedAtMs);
      if (!trace) return undefined;
      const { traceId } = trace;
      this.#openTurns.set(traceId, { turn: input, trace });
      return {
        ...trace,
        end: (result) => {
          this.#openTurns.delete(traceId);
          trace.end(result);
        },
      };
    } catch (error) {
      this.#log.warn('Failed to trace a turn', { error: errorMessage(error) });
      return undefined;
    }
  }

  /** Lets an engine process send its spans. Returns undefined if turns are not traced. */
  async openProcess(): Promise<EngineProcessGrant | undefined> {
    return (await this.#findRuntime())?.receiver.openProcess();
  }

  /** Returns the trace of a running turn, if it is traced. */
  findTrace({ conversationId, turnId }: TurnReference): AgentTurnTrace | undefined {
    for (const { turn, trace } of this.#openTurns.values()) {
      if (turn.conversationId === conversationId && turn.turnId === turnId) return trace;
    }
    return undefined;
  }

  /** Follows a model request of a turn. Returns undefined if the turn is not traced. */
  modelRequest(
    request: Parameters<OtlpAgentTraceRuntime['receiver']['modelRequest']>[0],
  ): ModelRequestTrace | undefined {
    if (this.#openTurns.size === 0) return undefined;
    const scope = this.#resolveScope();
    return scope && this.#runtimes.get(scope.key)?.receiver.modelRequest(request);
  }

  /** Adds what the user did with an answer to the trace of its turn. Returns false if turns are not traced. */
  async recordAction(
    name: string,
    context: { traceId: string; spanId: string },
    attributes: Attributes,
  ): Promise<boolean> {
    const runtime = await this.#findRuntime();
    runtime?.recordAction(name, context, attributes);
    return runtime !== undefined;
  }

  /** Returns what is stored about the traces of an engine's session, unless the user changes meanwhile. */
  async readSessionDiagnostics(sessionId: string): Promise<object | undefined> {
    const sources = this.#sources;
    if (!sources) return undefined;
    const identify = (): string => {
      const { accounts } = sources;
      const identity = executionIdentityScope(resolveExecutionIdentity(accounts));
      return JSON.stringify([identity, accounts.getIdentityScopeStatus()]);
    };
    const reader = identify();
    const scope = this.#resolveScope();
    if (scope?.policy.schemaVersion !== 2) return undefined;
    const conversationId = sources.findConversation(sessionId) ?? sessionId;
    const runtime = this.#runtimes.get(scope.key);
    const found = runtime?.isActive()
      ? await runtime.readSessionDiagnostics(conversationId)
      : await this.#readJournal(scope, conversationId, sources);
    const isSame = identify() === reader && this.#isCurrent(scope.key);
    return isSame ? found : undefined;
  }

  /** Tries again later to make the journal of the runtime usable. The runtime goes on without it. */
  async journalFailed(
    scopeKey: string,
    runtime: OtlpAgentTraceRuntime,
    error: unknown,
  ): Promise<void> {
    const { journalFailureCode } = await import('../journal/journal.ts');
    const preparation = this.#preparation;
    const isCurrent = preparation?.scopeKey === scopeKey && preparation.runtime === runtime;
    if (!this.#sources || !isCurrent || !runtime.isActive()) return;
    const cooldownMs = this.#resolveScope()?.policy.retry?.cooldownMs ?? defaultCooldownMs;
    const facts = { state: 'retry', code: journalFailureCode(error), durationMs: 0 };
    this.#log.warn('Agent trace journal preparation', facts);
    clearTimeout(this.#recoveryTimer);
    const retry = (): void => void this.#prepareJournal(scopeKey, runtime);
    this.#recoveryTimer = setTimeout(retry, cooldownMs);
    this.#recoveryTimer.unref();
  }

  /** Stops the runtimes whose scope is no longer current, or all that are not active under `keepKey`. */
  retireRuntimes(keepKey?: string): void {
    for (const [key, runtime] of this.#runtimes) {
      const isKept = runtime.isActive() && (keepKey === undefined || key === keepKey);
      if (isKept) continue;
      this.#runtimes.delete(key);
      if (this.#preparation?.runtime === runtime) {
        this.#preparation = undefined;
        clearTimeout(this.#recoveryTimer);
      }
      const retirement = runtime
        .shutdown()
        .catch((error: unknown) => {
          const reason = { error: errorMessage(error) };
          this.#log.debug('Retired agent trace provider shutdown failed', reason);
        })
        .finally(() => this.#retirements.delete(key));
      this.#retirements.set(key, retirement);
    }
  }

  /** Returns the runtime of the current scope, which is built on first use. */
  async #findRuntime(): Promise<OtlpAgentTraceRuntime | undefined> {
    const scope = this.#resolveScope();
    if (this.#runtimes.size > 0) this.retireRuntimes(scope?.key ?? '');
    if (!scope) return undefined;
    const known = this.#runtimes.get(scope.key) ?? this.#opening.get(scope.key);
    if (known) return known;
    const opening = this.#open(scope).finally(() => this.#opening.delete(scope.key));
    this.#opening.set(scope.key, opening);
    return opening;
  }

  async #open(scope: TraceScope): Promise<OtlpAgentTraceRuntime> {
    // A retired runtime of the same scope may still be writing to the journal.
    await this.#retirements.get(scope.key);
    const { openTraceRuntime } = await import('./open-runtime.ts');
    const runtime = openTraceRuntime(scope, this.#createDeps(scope, this.#sources!));
    this.#runtimes.set(scope.key, runtime);
    void this.#prepareJournal(scope.key, runtime);
    return runtime;
  }

  async #prepareJournal(scopeKey: string, runtime: OtlpAgentTraceRuntime): Promise<void> {
    if (!runtime.journal) return;
    this.#preparation = { scopeKey, runtime };
    try {
      await runtime.journal.prepareStorage();
      // What an earlier run has left can leave now.
      runtime.receiver.schedule(0);
    } catch (error) {
      await this.journalFailed(scopeKey, runtime, error);
    }
  }

  async #readJournal(
    scope: TraceScope,
    conversationId: string,
    sources: TraceSources,
  ): Promise<object | undefined> {
    const { openTraceJournal } = await import('./open-runtime.ts');
    const journal = openTraceJournal(scope, this.#createDeps(scope, sources));
    try {
      return await journal.readSession(conversationId);
    } finally {
      journal.close();
    }
  }

  #createDeps({ key }: TraceScope, { fetch, getJournalDirectory }: TraceSources) {
    return {
      fetch,
      journalDirectory: getJournalDirectory(),
      isCurrent: () => this.#isCurrent(key),
      log: this.#log,
    };
  }

  #isCurrent(key: string): boolean {
    return this.#resolveScope()?.key === key;
  }

  /** Returns the current scope. This is asked for every span, so the answer is kept while its inputs are the same. */
  #resolveScope(): TraceScope | undefined {
    const sources = this.#sources;
    if (!sources) return undefined;
    const environment = sources.readEnvironment();
    const { accounts } = sources;
    const { sessionGeneration, identityVersion } = accounts.getIdentityScopeStatus();
    const inputs = [
      environment.state,
      ...Object.values(environment.values ?? {}),
      sessionGeneration,
      identityVersion,
      accounts.isIdentityCalibrated(),
      accounts.getUser(),
      sources.getPolicy(),
    ];
    const known = this.#resolved;
    const isSame =
      known?.inputs.length === inputs.length &&
      known.inputs.every((input, index) => input === inputs[index]);
    if (isSame) return known.scope;
    const scope = resolveTraceScope(environment, sources, (reason) => {
      this.#log.debug('Turns are not traced', { reason });
    });
    this.#resolved = { inputs, scope };
    return scope;
  }

  async #close(): Promise<void> {
    await Promise.allSettled(this.#opening.values());
    clearTimeout(this.#recoveryTimer);
    const stops = [...this.#runtimes.values()].map((runtime) => runtime.shutdown());
    await Promise.allSettled([...stops, ...this.#retirements.values()]);
    this.#runtimes.clear();
    this.#openTurns.clear();
    this.#sources = undefined;
    this.#resolved = undefined;
  }
}

export const agentTraceService = new LazyOtlpAgentTraceProvider();
