import type { Implementation } from '@modelcontextprotocol/client';
import type { Dispose } from '#shared/async/disposable.ts';
import { appError, RPC_SERVER_ERROR, RpcError } from '#shared/embedded-apps/errors.ts';
import { ADD_ATTACHMENT_METHOD, PREFILL_METHOD } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { AgentEventListener } from '../agent-events/types.ts';
import { type PageConnectionOptions, parseConnectionOptions } from './options.ts';
import { PageConnection } from './page-connection.ts';
import { defineTool, type PageTool, type ToolConfig, type ToolHandler } from './page-tools.ts';

type RecordState = 'idle' | 'connecting' | 'ready' | 'closing' | 'closed';
type CloseTrigger = 'user' | 'connect-failed' | 'endpoint';

interface ConnectionRecord {
  readonly id: number;
  readonly app: PageConnection;
  state: RecordState;
  connecting?: Promise<void>;
  closing?: Promise<void>;
  trace?: {
    readonly startedAt: number;
    phaseStartedAt: number;
    phase: string;
    readonly timeoutMs: number;
    relayReason?: string;
  };
}

/** One step of a connection, for the page's developer. */
export interface ConnectionTrace {
  readonly operation: 'connection';
  readonly connectionId: number;
  readonly level: 'warn' | 'debug';
  readonly status: string;
  readonly state: RecordState;
  readonly phase: string;
  readonly elapsedMs: number;
  readonly phaseElapsedMs: number;
  readonly timeoutMs: number;
  readonly relayReason?: string;
  readonly trigger?: CloseTrigger;
  readonly cleanupDurationMs?: number;
  readonly error?: string;
}

interface RegisteredTool {
  readonly tool: PageTool;
  remove?: Dispose;
}

interface Subscription {
  readonly subscribe: (app: PageConnection) => Dispose;
  remove?: Dispose;
}

const isActive = ({ state }: ConnectionRecord): boolean =>
  state !== 'closing' && state !== 'closed';
const connectionClosed = (): Error => appError('ConnectionStateError', 'Connection is closed');

function refuseNavigation(): never {
  throw new RpcError(RPC_SERVER_ERROR, 'Navigation is not supported');
}

/**
 * Connects a web page with the desktop application that shows it. Tools, handlers and listeners belong to the page, and
 * every new connection gets them again.
 */
export class StandardWebConnection {
  /** Returns whether closing the page would lose the user's work. */
  onbeforeclose?: (params: unknown) => unknown;
  /** The page is about to be closed. */
  onteardown?: (params: unknown) => unknown;
  /** Shows another resource without loading the page again. Without it, the resource opens in a page of its own. */
  onnavigate?: (target: unknown) => unknown;
  onerror?: (error: Error) => unknown;
  onclose?: () => unknown;
  /** Gets every step of connecting and closing. */
  ontrace?: (entry: ConnectionTrace) => unknown;
  readonly #createApp: () => PageConnection;
  readonly #tools = new Map<string, RegisteredTool>();
  readonly #subscriptions = new Set<Subscription>();
  #current: ConnectionRecord | undefined;
  #lastId = 0;

  constructor(
    info: Implementation,
    createApp: () => PageConnection = () => new PageConnection(info, window),
  ) {
    this.#createApp = createApp;
  }

  get state(): RecordState {
    return this.#current?.state ?? 'idle';
  }

  /** Resolves when the page is connected. Calls during one attempt share it. */
  async connect(options?: PageConnectionOptions): Promise<void> {
    const parsed = parseConnectionOptions(options);
    const current = this.#current;
    if (current && isActive(current)) return current.connecting;
    return this.#connect(this.#createRecord(), parsed);
  }

  async close(): Promise<void> {
    if (this.#current) await this.#close(this.#current, 'user');
  }

  /** Offers a tool to the agent. */
  registerTool(
    name: string,
    config: ToolConfig,
    handler: ToolHandler,
  ): { readonly name: string; readonly remove: () => void } {
    if (this.#tools.has(name)) throw appError('ConfigurationError', 'Tool already registered');
    const entry: RegisteredTool = { tool: defineTool(name, config, handler) };
    this.#tools.set(name, entry);
    const current = this.#findActive();
    if (current) entry.remove = current.app.installTool(entry.tool);
    const remove = (): void => {
      if (this.#tools.get(name) !== entry) return;
      this.#tools.delete(name);
      if (this.#findActive()) entry.remove?.();
    };
    return Object.freeze({ name, remove });
  }

  get theme(): string | undefined {
    return this.#findActive()?.app.theme;
  }

  get language(): string | undefined {
    return this.#findActive()?.app.language;
  }

  onThemeChange(listener: (theme: string) => unknown): Dispose {
    return this.#subscribe((app) => app.onTheme((theme) => listener(theme)));
  }

  onLanguageChange(listener: (language: string) => unknown): Dispose {
    return this.#subscribe((app) => app.onLanguage((language) => listener(language)));
  }

  /** Follows the agent's work in the conversation beside the page. */
  onAgentEvent(listener: AgentEventListener): Dispose {
    return this.#subscribe((app) => app.onAgentEvent((event) => listener(event)));
  }

  /** Puts a text into the message box. The user sends it. */
  async prefill(text: string, mode?: 'if-empty' | 'append' | 'replace'): Promise<void> {
    await this.#request(PREFILL_METHOD, { text, ...(mode && { mode }) });
  }

  /** Adds texts or pictures to the next message. */
  async addAttachment(content: readonly object[]): Promise<void> {
    await this.#request(ADD_ATTACHMENT_METHOD, { content });
  }

  /** Opens a link beside the conversation. Rejects if that was not possible. */
  async openLink(url: string): Promise<void> {
    const result = await this.#request('ui/open-link', { url });
    if (isRecord(result) && result.isError) throw new Error('The link could not be opened');
  }

  async #request(method: string, params: object): Promise<unknown> {
    const current = this.#findActive();
    if (!current) throw connectionClosed();
    return current.app.request(method, params);
  }

  #findActive(): ConnectionRecord | undefined {
    return this.#current && isActive(this.#current) ? this.#current : undefined;
  }

  #subscribe(subscribe: Subscription['subscribe']): Dispose {
    const subscription: Subscription = { subscribe };
    this.#subscriptions.add(subscription);
    const current = this.#findActive();
    if (current) subscription.remove = subscribe(current.app);
    return () => {
      if (this.#subscriptions.delete(subscription) && this.#findActive()) subscription.remove?.();
    };
  }

  #createRecord(): ConnectionRecord {
    this.#lastId += 1;
    const record: ConnectionRecord = { id: this.#lastId, app: this.#createApp(), state: 'idle' };
    this.#current = record;
    try {
      this.#install(record);
    } catch (error) {
      this.#close(record, 'connect-failed', error).catch(() => undefined);
      throw error;
    }
    return record;
  }

  #install(record: ConnectionRecord): void {
    const { app } = record;
    const whileActive =
      (find: () => ((params: unknown) => unknown) | undefined) => async (params: unknown) => {
        if (!isActive(record)) throw connectionClosed();
        const result = await find()?.(params);
        if (!isActive(record)) throw connectionClosed();
        return result;
      };
    app.onbeforeclose = whileActive(() => this.onbeforeclose);
    app.onteardown = whileActive(() => this.onteardown);
    app.onnavigate = whileActive(() => this.onnavigate ?? refuseNavigation);
    app.onerror = (error) => {
      this.#trace(record, 'error', { error });
      return this.#current === record ? this.onerror?.(error) : undefined;
    };
    app.onclose = () => (this.#current === record ? this.onclose?.() : undefined);
    app.onClosing((error) => {
      const trigger = record.state === 'connecting' ? 'connect-failed' : 'endpoint';
      this.#close(record, trigger, error).catch(() => undefined);
    });
    for (const entry of this.#tools.values()) entry.remove = app.installTool(entry.tool);
    for (const subscription of this.#subscriptions) {
      subscription.remove = subscription.subscribe(app);
    }
  }

  #connect(
    record: ConnectionRecord,
    options: ReturnType<typeof parseConnectionOptions>,
  ): Promise<void> {
    const startedAt = performance.now();
    record.state = 'connecting';
    const trace: NonNullable<ConnectionRecord['trace']> = {
      startedAt,
      phaseStartedAt: startedAt,
      phase: 'discovery',
      timeoutMs: options.timeout,
    };
    record.trace = trace;
    const run = async (): Promise<void> => {
      try {
        await record.app.connect(options, {
          onPhase: (phase) => {
            Object.assign(trace, { phase, phaseStartedAt: performance.now() });
            this.#trace(record, 'phase');
          },
          onRelayAbandoned: (reason) => (trace.relayReason = reason),
        });
        if (!isActive(record)) throw connectionClosed();
        record.state = 'ready';
        this.#trace(record, 'ready');
      } catch (error) {
        this.#trace(record, 'failed', { error });
        this.#close(record, 'connect-failed', error).catch(() => undefined);
        throw error;
      }
    };
    record.connecting = run();
    return record.connecting;
  }

  #close(record: ConnectionRecord, trigger: CloseTrigger, error?: unknown): Promise<void> {
    if (record.closing) return record.closing;
    record.state = 'closing';
    this.#trace(record, 'closing', { trigger, error });
    if (this.#current === record) {
      for (const entry of this.#tools.values()) delete entry.remove;
      for (const subscription of this.#subscriptions) delete subscription.remove;
    }
    const startedAt = performance.now();
    const finish = (status: string, failure?: unknown): void => {
      record.state = 'closed';
      const cleanupDurationMs = performance.now() - startedAt;
      this.#trace(record, status, { cleanupDurationMs, error: failure });
    };
    // `app.close` may report that it is closing before it returns.
    record.closing = Promise.resolve()
      .then(() => record.app.close())
      .then(
        () => finish('closed'),
        (failure: unknown) => {
          finish('cleanup-failed', failure);
          throw failure;
        },
      );
    record.closing.catch(() => undefined);
    return record.closing;
  }

  #trace(
    { id, state, trace }: ConnectionRecord,
    status: string,
    details: { trigger?: CloseTrigger; error?: unknown; cleanupDurationMs?: number } = {},
  ): void {
    if (!this.ontrace || !trace) return;
    const { startedAt, phaseStartedAt, phase, timeoutMs, relayReason } = trace;
    const { trigger, error, cleanupDurationMs } = details;
    const isFailure = ['error', 'failed', 'cleanup-failed'].includes(status);
    const isBrokenOff = status === 'closing' && trigger === 'endpoint';
    const now = performance.now();
    this.ontrace({
      operation: 'connection',
      connectionId: id,
      level: isFailure || isBrokenOff ? 'warn' : 'debug',
      status,
      state,
      phase,
      elapsedMs: now - startedAt,
      phaseElapsedMs: now - phaseStartedAt,
      timeoutMs,
      ...(relayReason !== undefined && { relayReason }),
      ...(trigger && { trigger }),
      ...(cleanupDurationMs !== undefined && { cleanupDurationMs }),
      ...(error !== undefined && {
        error: error instanceof Error ? `${error.name}: ${error.message}` : 'Unknown error',
      }),
    });
  }
}
