import { appError } from '#shared/embedded-apps/errors.ts';
import { copyJson } from '#shared/embedded-apps/json-data.ts';
import type { MessageLease } from '../connection/message-budget.ts';
import type { PreparedNotification } from '../connection/types.ts';
import type { ConnectionState } from '../app-connection/connection-state.ts';
import { isEqualJson } from './equal-json.ts';
import { type HostContext, parseHostContext } from './host-context.ts';

interface Hooks {
  maxMessageBytes: number;
  /** Copies a value into the connection's memory budget. Throws if there is no room. */
  reserve: <Value>(value: Value) => MessageLease<Value>;
  state: () => ConnectionState;
  prepareNotification: (context: HostContext) => PreparedNotification;
  report: (error: Error) => void;
}

/** The host's side of the context: keeps the current one and tells the application about changes. */
export class HostContextStore {
  readonly #hooks: Hooks;
  #context: HostContext;
  #currentData: MessageLease<HostContext> | undefined;
  /** What the application was told when it initialised. Kept until the connection is ready. */
  #initializationData: MessageLease<HostContext> | undefined;
  #isFixed = false;
  #isClosed = false;

  constructor(context: unknown, hooks: Hooks) {
    this.#hooks = hooks;
    this.#context = parseHostContext(context, hooks.maxMessageBytes);
  }

  get current(): HostContext {
    return this.#currentData?.value ?? this.#context;
  }

  /** Counts the context against the connection's budget from now on. */
  activate(): void {
    this.#currentData = this.#hooks.reserve(this.#context);
  }

  /** Returns the context for the initialisation result. From now on no field can be removed. */
  fixInitialization(): HostContext {
    this.#initializationData ??= this.#hooks.reserve(this.current);
    this.#isFixed = true;
    return copyJson(this.#initializationData.value);
  }

  /** Replaces the whole context. */
  setHostContext(context: unknown): Promise<void> {
    return this.#update(context, { isReplacement: true });
  }

  /** Merges a patch and sends the result. Throws before the connection is ready. */
  async sendHostContextChange(patch: unknown): Promise<void> {
    this.#assertOpen();
    if (this.#hooks.state() !== 'ready') {
      throw appError('ConnectionStateError', 'Connection is not ready');
    }
    await this.#update(patch);
  }

  setTheme(theme: unknown): Promise<void> {
    return this.#update({ theme });
  }

  setLanguage(locale: unknown): Promise<void> {
    return this.#update({ locale });
  }

  /** Announces what has changed since the application initialised. */
  ready(): void {
    const snapshot = this.#initializationData;
    if (!snapshot) return;
    const hasChanged = !isEqualJson(snapshot.value, this.current);
    snapshot.release();
    this.#initializationData = undefined;
    if (!hasChanged) return;
    try {
      // A failed send ends the connection if that is necessary.
      this.#hooks
        .prepareNotification(this.current)
        .send()
        .catch(() => undefined);
    } catch (error) {
      const unknown = appError('ResourceLimitError', 'Unable to schedule host context');
      this.#hooks.report(error instanceof Error ? error : unknown);
    }
  }

  close(): void {
    this.#isClosed = true;
    this.#context = {};
    this.#currentData?.release();
    this.#initializationData?.release();
    this.#currentData = this.#initializationData = undefined;
  }

  /** The change is complete when this returns its promise, which follows the notification. */
  async #update(input: unknown, { isReplacement = false } = {}): Promise<void> {
    this.#assertOpen();
    const { maxMessageBytes, reserve, prepareNotification, state } = this.#hooks;
    const { current } = this;
    const given = parseHostContext(input, maxMessageBytes);
    if (isReplacement && this.#isFixed && Object.keys(current).some((key) => !(key in given))) {
      const message = 'Host context fields cannot be removed after initialization';
      throw appError('ConfigurationError', message);
    }
    const next = isReplacement
      ? given
      : parseHostContext({ ...current, ...given }, maxMessageBytes);
    const isReady = state() === 'ready';
    const hasChanged = !isEqualJson(next, current);
    if (!hasChanged && !(isReplacement && isReady)) return;

    const lease = hasChanged && this.#currentData ? reserve(next) : undefined;
    let notification: PreparedNotification | undefined;
    try {
      notification = isReady ? prepareNotification(next) : undefined;
    } catch (error) {
      lease?.release();
      throw error;
    }
    this.#context = next;
    if (lease) {
      this.#currentData?.release();
      this.#currentData = lease;
    }
    await notification?.send();
  }

  #assertOpen(): void {
    if (this.#isClosed || ['closing', 'closed'].includes(this.#hooks.state())) {
      throw appError('ConnectionStateError', 'Connection is closed');
    }
  }
}
