import type { Dispose } from '#shared/async/disposable.ts';
import { appError, isAppError } from '#shared/embedded-apps/errors.ts';
import type { InitialHostContext } from '#shared/embedded-apps/initial-host-context.ts';
import { copyJson } from '#shared/embedded-apps/json-data.ts';
import type { MessageLease } from '../connection/message-budget.ts';
import { freezeJson, isEqualJson } from './equal-json.ts';
import { type HostContext, parseHostContext } from './host-context.ts';

export interface HostContextEvent {
  readonly context: HostContext;
  /** The fields that have changed since the last event. A field that is gone has no value. */
  readonly changedFields: HostContext;
}

type Listener<Value> = (value: Value) => unknown;

interface Hooks {
  maxMessageBytes: number;
  reserve: <Value>(value: Value) => MessageLease<Value>;
  /** Returns false once the connection is closing. */
  mutable: () => boolean;
  /** Returns a function that reports to the error observers of this moment. */
  captureReporter: () => (error: Error) => void;
  fatal: (error: Error) => void;
}

/** Calls each listener that is still subscribed when its turn comes. */
class Subscriptions<Value> {
  readonly #tokens = new Map<Listener<Value>, symbol>();

  get isEmpty(): boolean {
    return this.#tokens.size === 0;
  }

  add(listener: Listener<Value>): Dispose {
    const token = this.#tokens.get(listener) ?? Symbol('subscription');
    this.#tokens.set(listener, token);
    return () => {
      if (this.#tokens.get(listener) === token) this.#tokens.delete(listener);
    };
  }

  remove(listener: Listener<Value>): void {
    this.#tokens.delete(listener);
  }

  clear(): void {
    this.#tokens.clear();
  }

  /** Returns a call for each listener of this moment. */
  prepare(value: Value): (() => unknown)[] {
    return Array.from(
      this.#tokens,
      ([listener, token]) =>
        () =>
          this.#tokens.get(listener) === token ? listener(value) : undefined,
    );
  }
}

/** The application's side of the context: applies the host's changes and delivers them to listeners. */
export class HostContextEvents {
  readonly #hooks: Hooks;
  readonly #environment = new Subscriptions<HostContextEvent>();
  readonly #theme = new Subscriptions<string>();
  readonly #language = new Subscriptions<string>();
  /** The application's own assumptions about the display, until the connection holds them. */
  #hints: HostContext | undefined;
  #current: MessageLease<HostContext> | undefined;
  /** What the listeners saw last. */
  #delivered: MessageLease<HostContext> | undefined;
  #owesInitialization = false;
  #isScheduled = false;
  #isClosed = false;

  /** The theme and the language of the host. */
  readonly ui = Object.freeze({
    theme: Object.freeze({
      get: () => this.#read()?.theme,
      onChange: (listener: Listener<string>) => this.#subscribe(this.#theme, listener),
    }),
    language: Object.freeze({
      get: () => this.#read()?.locale,
      onChange: (listener: Listener<string>) => this.#subscribe(this.#language, listener),
    }),
  });

  constructor(hooks: Hooks, hints: InitialHostContext = {}) {
    this.#hooks = hooks;
    if (Object.keys(hints).length > 0) this.#hints = copyJson({ ...hints });
  }

  activate(): void {
    if (!this.#hints) return;
    this.#current = this.#hooks.reserve(this.#hints);
    this.#current.retain();
    this.#delivered = this.#current;
  }

  /** Returns a copy of the current context, if there is one. */
  getHostContext(): HostContext | undefined {
    const context = this.#read();
    return context && copyJson(context);
  }

  /** Adopts the context of the initialisation result. */
  initialize(context: unknown): void {
    const next = this.#hooks.reserve(parseHostContext(context, this.#hooks.maxMessageBytes));
    this.#owesInitialization =
      this.#hints !== undefined && !isEqualJson(next.value, this.#current?.value);
    this.#hints = undefined;
    this.#current?.release();
    this.#current = next;
    // Otherwise the listeners learn about the difference once the connection is ready.
    if (!this.#owesInitialization) this.#absorb();
  }

  ready(): void {
    if (this.#owesInitialization) this.#schedule();
    this.#owesInitialization = false;
  }

  receivePatch(patch: unknown): void {
    const { maxMessageBytes, reserve, captureReporter, fatal } = this.#hooks;
    try {
      const before = this.#current?.value ?? {};
      const given = parseHostContext(patch, maxMessageBytes);
      const next = parseHostContext({ ...before, ...given }, maxMessageBytes);
      if (isEqualJson(next, before)) return;
      const lease = reserve(next);
      this.#current?.release();
      this.#current = lease;
      this.#schedule();
    } catch (error) {
      const failure =
        error instanceof Error ? error : appError('ProtocolError', 'Invalid host context');
      if (isAppError(failure, 'ProtocolError')) captureReporter()(failure);
      else fatal(failure);
    }
  }

  addEventListener(type: string, listener: Listener<HostContextEvent>): void {
    assertEventType(type);
    this.#subscribe(this.#environment, listener);
  }

  removeEventListener(type: string, listener: Listener<HostContextEvent>): void {
    assertEventType(type);
    this.#environment.remove(listener);
  }

  close(): void {
    this.#isClosed = true;
    this.#current?.release();
    this.#delivered?.release();
    this.#current = this.#delivered = this.#hints = undefined;
    for (const listeners of [this.#environment, this.#theme, this.#language]) listeners.clear();
  }

  #read(): HostContext | undefined {
    if (this.#isClosed || !this.#hooks.mutable()) return undefined;
    return this.#current?.value ?? this.#hints;
  }

  #subscribe<Value>(listeners: Subscriptions<Value>, listener: Listener<Value>): Dispose {
    if (typeof listener !== 'function') {
      throw appError('ConfigurationError', 'Expected a host context listener');
    }
    if (this.#isClosed || !this.#hooks.mutable()) {
      throw appError('ConnectionStateError', 'Connection is closed');
    }
    return listeners.add(listener);
  }

  #absorb(): void {
    this.#delivered?.release();
    this.#current?.retain();
    this.#delivered = this.#current;
  }

  /** Several patches that arrive together give one event. */
  #schedule(): void {
    if (this.#isScheduled) return;
    this.#isScheduled = true;
    queueMicrotask(() => {
      this.#isScheduled = false;
      this.#deliver();
    });
  }

  #deliver(): void {
    const current = this.#current?.value;
    if (!current || this.#isClosed || !this.#hooks.mutable()) return;
    let event: MessageLease<HostContext> | undefined;
    try {
      const before = this.#delivered?.value ?? {};
      const changed = [...new Set([...Object.keys(before), ...Object.keys(current)])].filter(
        (key) => !isEqualJson(before[key], current[key]),
      );
      const hasValue = (key: string): boolean =>
        changed.includes(key) && current[key] !== undefined;
      const isAwaited =
        changed.length > 0 &&
        (!this.#environment.isEmpty ||
          (!this.#theme.isEmpty && hasValue('theme')) ||
          (!this.#language.isEmpty && hasValue('locale')));
      if (isAwaited) event = this.#hooks.reserve(current);
      this.#absorb();
      if (event) this.#dispatch(freezeJson(event.value), changed);
    } catch (error) {
      const unknown = appError('ResourceLimitError', 'Unable to retain host context event');
      this.#hooks.fatal(error instanceof Error ? error : unknown);
    } finally {
      event?.release();
    }
  }

  #dispatch(context: HostContext, changed: readonly string[]): void {
    const changedFields = Object.freeze(
      Object.fromEntries(changed.map((key) => [key, context[key]])),
    );
    const { theme, locale } = changedFields as HostContext;
    const calls = [
      ...this.#environment.prepare(Object.freeze({ context, changedFields })),
      ...(theme === undefined ? [] : this.#theme.prepare(theme)),
      ...(locale === undefined ? [] : this.#language.prepare(locale)),
    ];
    const report = this.#hooks.captureReporter();
    const fail = (cause: unknown): void =>
      report(appError('ListenerError', 'SDK listener failed', { cause }));
    for (const call of calls) {
      if (this.#isClosed || !this.#hooks.mutable()) return;
      try {
        Promise.resolve(call()).catch(fail);
      } catch (error) {
        fail(error);
      }
    }
  }
}

function assertEventType(type: string): void {
  if (type !== 'hostcontextchanged') throw appError('ConfigurationError', 'Unknown App event');
}
