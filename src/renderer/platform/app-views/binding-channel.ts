import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { copyJson } from '#shared/embedded-apps/json-data.ts';
import type { RequestOptions } from '#shared/embedded-apps/options.ts';
import { AppViewError, bindingChanged } from './errors.ts';

/** The connection of a view with its application, and the conversation for which it was made. */
export interface DesktopBinding {
  readonly bindingId: string;
  /** Tells apart the bindings that a document has had. */
  readonly generation: number;
  readonly chatId?: string;
  readonly subChatId?: string;
}

export interface OwnerContext {
  readonly signal: AbortSignal;
  /** Throws once the request may no longer be answered. */
  readonly assertCurrent: () => void;
}

export interface CommandCall {
  readonly binding: DesktopBinding;
  readonly callId: string;
  readonly operation: string;
  readonly input: unknown;
  readonly timeoutMs?: number;
}

export type CommandResult = { readonly lastProgressSequence: number } & (
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly error: Error }
);

/** What the channel needs of the page. */
export interface DesktopOwners {
  /** Asks the main process for a binding. */
  connectMain: (context: OwnerContext) => Promise<Omit<DesktopBinding, 'generation'>>;
  /** Called as soon as the binding is in use. */
  bound: (binding: DesktopBinding) => void;
  invokeCommand: (call: CommandCall, context: OwnerContext) => Promise<CommandResult>;
  isCurrent: (binding: DesktopBinding) => boolean;
  isDocumentCurrent: () => boolean;
  /** Drops a binding that is no longer authorized, which resets this channel. */
  resetBinding: () => Promise<void>;
  release: (binding: DesktopBinding) => Promise<void>;
  disconnected?: (binding: DesktopBinding) => unknown;
  dispose?: () => Promise<void>;
}

type Deliver<Answer = unknown> = (message: object, options: RequestOptions) => Promise<Answer>;

/** The document's side of the connection. */
export interface DocumentEndpoint {
  readonly calls: {
    readonly deliverEvent: Deliver;
    readonly deliverProgress: Deliver<{ accepted: boolean }>;
    readonly deliverContext: Deliver;
    readonly deliverState: Deliver;
  };
  dispose: () => void;
}

interface Options {
  readonly endpoint: DocumentEndpoint;
  readonly owners: DesktopOwners;
  readonly report: (error: unknown) => void;
}

interface CallState {
  /** The highest progress that the document has accepted. */
  watermark: number;
  /** The highest progress that the document has answered. */
  answered: number;
  onAnswered?: () => void;
}

const deliveryTimeoutMs = 10_000;
const closedTimeoutMs = 1000;
/** Progress travels apart from the result, and a lost one must not hold it back. */
const progressTimeoutMs = 1000;
const firstRecoveryMs = 250;
const maxRecoveries = 4;
const stableBindingMs = 60_000;
/** A view that answers slower than its application speaks loses its binding, and so learns that it missed something. */
const maxWaitingDeliveries = 1000;

/** Links a view's document with its application. It numbers and orders what the application tells the view. */
export class DesktopBindingChannel {
  readonly #options: Options;
  readonly #lifetime = new AbortController();
  readonly #deliveries = new KeyedMutex<DesktopBinding>();
  readonly #calls = new Map<string, CallState>();
  readonly #requestControllers = new Set<AbortController>();
  /** Those that the document has started itself. They outlast a reset. */
  readonly #documentRequests = new Set<AbortController>();
  #binding: DesktopBinding | undefined;
  #opening: Promise<DesktopBinding> | undefined;
  #generation = 0;
  #bindingLifetime = new AbortController();
  #eventSequence = 0;
  #contextSequence = 0;
  #waitingDeliveries = 0;
  #recoveryTimer: ReturnType<typeof setTimeout> | undefined;
  #recoveries = 0;
  #boundAt = 0;
  /** The page has refused the binding, although nobody has reset it. */
  #isRefused = false;
  #closed = false;
  #disconnecting: Promise<void> | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns the binding. Makes one if there is none. */
  open(): Promise<DesktopBinding> {
    if (this.#closed) return Promise.reject(channelClosed());
    if (this.#binding) return Promise.resolve(this.#binding);
    if (this.#opening) return this.#opening;
    const opening = this.#establish().finally(() => {
      if (this.#opening === opening) this.#opening = undefined;
    });
    this.#opening = opening;
    return opening;
  }

  async #establish(): Promise<DesktopBinding> {
    const { owners } = this.#options;
    const generation = this.#generation;
    const fields = await this.#request(undefined, (context) => owners.connectMain(context));
    if (generation !== this.#generation) throw bindingChanged(changedMessage);
    const binding = Object.freeze({ ...fields, generation });
    this.#binding = binding;
    this.#boundAt = performance.now();
    owners.bound(binding);
    return binding;
  }

  /** Runs a command of the application for the document. What it reported on its way arrives first. */
  async invoke(
    { callId, ...call }: Omit<CommandCall, 'binding'>,
    signal: AbortSignal,
  ): Promise<unknown> {
    if (this.#calls.has(callId)) {
      throw new AppViewError('INVALID_INPUT', 'The call id is already in use');
    }
    const state: CallState = { watermark: 0, answered: 0 };
    this.#calls.set(callId, state);
    try {
      const binding = await this.connect(signal);
      this.assertBinding(binding, true);
      const result = await this.#request(signal, (context) =>
        this.#options.owners.invokeCommand({ ...call, callId, binding }, context),
      );
      await untilAnswered(state, result.lastProgressSequence);
      if (result.ok) return result.value;
      throw result.error;
    } finally {
      this.#calls.delete(callId);
    }
  }

  /** Returns the binding, also if the view moves to another conversation while its application starts. */
  async connect(signal = this.#lifetime.signal): Promise<DesktopBinding> {
    for (;;) {
      const generation = this.#generation;
      try {
        return await untilAborted(this.open(), signal);
      } catch (error) {
        // The application has not seen the call yet.
        const isReplaced = generation !== this.#generation && !this.#isClosed();
        if (signal.aborted || !isReplaced) throw error;
      }
    }
  }

  deliverEvent(binding: DesktopBinding, event: string, payload: unknown): Promise<void> {
    this.#eventSequence += 1;
    const message = { event, sequence: this.#eventSequence, payload: normalise(payload) };
    return this.#deliver(binding, async (options) => {
      await this.#options.endpoint.calls.deliverEvent(
        { ...fieldsOf(binding), ...message },
        options,
      );
    });
  }

  deliverContext(binding: DesktopBinding, context: object): Promise<void> {
    this.#contextSequence += 1;
    const message = { sequence: this.#contextSequence, context };
    return this.#deliver(binding, async (options) => {
      const { calls } = this.#options.endpoint;
      await calls.deliverContext({ ...fieldsOf(binding), ...message }, options);
    });
  }

  deliverProgress(
    binding: DesktopBinding,
    callId: string,
    sequence: number,
    progress: unknown,
  ): Promise<{ accepted: boolean }> {
    const payload = normalise(progress);
    const message = { ...fieldsOf(binding), callId, sequence, payload };
    const call = this.#calls.get(callId);
    return this.#deliver(binding, async (options) => {
      try {
        const answer = await this.#options.endpoint.calls.deliverProgress(message, options);
        if (call && answer.accepted) call.watermark = Math.max(call.watermark, sequence);
        return answer;
      } finally {
        if (call) {
          call.answered = Math.max(call.answered, sequence);
          call.onAnswered?.();
        }
      }
    });
  }

  async #deliver<Answer>(
    binding: DesktopBinding,
    send: (options: RequestOptions) => Promise<Answer>,
  ): Promise<Answer> {
    if (this.#waitingDeliveries >= maxWaitingDeliveries) {
      this.#isRefused = true;
      this.#requestRecovery();
      throw bindingChanged('The view does not keep up with its application');
    }
    const signal = AbortSignal.any([this.#lifetime.signal, this.#bindingLifetime.signal]);
    this.#waitingDeliveries += 1;
    try {
      return await this.#deliveries.run(binding, () => {
        signal.throwIfAborted();
        return send({ signal, timeout: deliveryTimeoutMs });
      });
    } finally {
      this.#waitingDeliveries -= 1;
    }
  }

  /**
   * Throws unless this is the current binding. With `ownerTest` the page decides whether it still is, and otherwise what
   * this channel knows.
   */
  assertBinding(binding: DesktopBinding, ownerTest = false): void {
    const { owners } = this.#options;
    const isNamed =
      this.#binding?.bindingId === binding.bindingId &&
      this.#binding.generation === binding.generation;
    const isCurrent = (): boolean =>
      ownerTest ? owners.isCurrent(binding) : !this.#bindingLifetime.signal.aborted;
    if (!this.#closed && isNamed && isCurrent()) return;
    const message = 'Desktop binding is no longer authorized';
    if (this.#closed) throw new AppViewError('APP_CHANNEL_CLOSED', message);
    if (!owners.isDocumentCurrent()) throw new AppViewError('PERMISSION_DENIED', message);
    this.#isRefused = isNamed;
    this.#requestRecovery();
    throw bindingChanged(message);
  }

  /** Drops the binding. The document learns that it has missed events, and a new binding follows. */
  async reset(): Promise<void> {
    if (this.#closed) return;
    clearTimeout(this.#recoveryTimer);
    this.#recoveryTimer = undefined;
    const binding = this.#binding;
    const wasOpening = this.#opening !== undefined;
    this.#binding = undefined;
    this.#opening = undefined;
    this.#isRefused = false;
    // An application that ends again and again is not started for ever.
    if (performance.now() - this.#boundAt > stableBindingMs) this.#recoveries = 0;
    this.#generation += 1;
    const reason = bindingChanged(changedMessage);
    this.#bindingLifetime.abort(reason);
    this.#bindingLifetime = new AbortController();
    this.#eventSequence = 0;
    this.#contextSequence = 0;
    for (const controller of this.#requestControllers) {
      if (!this.#documentRequests.has(controller)) controller.abort(reason);
    }
    if (!binding) {
      if (wasOpening) this.#requestRecovery();
      return;
    }
    const { owners, endpoint, report } = this.#options;
    const { signal } = this.#bindingLifetime;
    await owners.release(binding).catch(report);
    if (this.#isClosed()) return;
    this.#requestRecovery();
    const options = {
      signal: AbortSignal.any([this.#lifetime.signal, signal]),
      timeout: deliveryTimeoutMs,
    };
    await endpoint.calls.deliverState({ ...fieldsOf(binding), state: 'reset' }, options);
  }

  /** Closes the channel. A call after a failure tries again. */
  disconnect(): Promise<void> {
    if (this.#disconnecting) return this.#disconnecting;
    clearTimeout(this.#recoveryTimer);
    const binding = this.#binding;
    this.#closed = true;
    this.#generation += 1;
    const reason = channelClosed();
    this.#lifetime.abort(reason);
    this.#bindingLifetime.abort(reason);
    for (const controller of this.#requestControllers) controller.abort(reason);
    const disconnecting = this.#finish(binding).catch((error: unknown) => {
      this.#disconnecting = undefined;
      throw error;
    });
    this.#disconnecting = disconnecting;
    return disconnecting;
  }

  async #finish(binding: DesktopBinding | undefined): Promise<void> {
    const { owners, endpoint, report } = this.#options;
    try {
      if (!binding) return;
      try {
        owners.disconnected?.(binding);
      } catch (error) {
        report(error);
      }
      const message = { ...fieldsOf(binding), state: 'closed' };
      // The document may have gone already.
      await endpoint.calls
        .deliverState(message, { timeout: closedTimeoutMs })
        .catch(() => undefined);
    } finally {
      endpoint.dispose();
      await owners.dispose?.();
    }
  }

  /** Runs a request to the main process. One without a signal of the document ends with the binding. */
  async #request<Result>(
    documentSignal: AbortSignal | undefined,
    work: (context: OwnerContext) => Promise<Result>,
  ): Promise<Result> {
    const controller = new AbortController();
    this.#requestControllers.add(controller);
    if (documentSignal) this.#documentRequests.add(controller);
    const signal = documentSignal
      ? AbortSignal.any([controller.signal, documentSignal])
      : controller.signal;
    const assertCurrent = (): void => {
      signal.throwIfAborted();
      if (this.#closed) throw channelClosed();
    };
    try {
      return await work({ signal, assertCurrent });
    } finally {
      this.#requestControllers.delete(controller);
      this.#documentRequests.delete(controller);
    }
  }

  /** Makes a new binding soon, because events would otherwise stay away until the view calls a command. */
  #requestRecovery(): void {
    if (this.#recoveryTimer || this.#recoveries >= maxRecoveries) return;
    this.#recoveryTimer = setTimeout(
      () => {
        this.#recoveryTimer = undefined;
        this.#recover().catch((error: unknown) => {
          this.#options.report(error);
          if (!this.#closed) this.#requestRecovery();
        });
      },
      firstRecoveryMs * 4 ** this.#recoveries,
    );
    this.#recoveries += 1;
  }

  async #recover(): Promise<void> {
    // A reset asks for the next binding itself.
    if (this.#isRefused) await this.#options.owners.resetBinding();
    else await this.open();
  }

  /** Hides the field from the compiler, which does not know that it changes while a method waits. */
  #isClosed(): boolean {
    return this.#closed;
  }
}

const changedMessage = 'Desktop conversation binding changed';

const channelClosed = (): AppViewError =>
  new AppViewError('APP_CHANNEL_CLOSED', 'Desktop binding is no longer authorized');

function fieldsOf({ bindingId, generation, chatId, subChatId }: DesktopBinding): object {
  return { bindingId, generation, ...(chatId && { chatId }), ...(subChatId && { subChatId }) };
}

/** The connection carries JSON only, which has no `undefined`. */
function normalise(payload: unknown): unknown {
  return payload === undefined ? null : copyJson(payload);
}

function untilAnswered(call: CallState, sequence: number): Promise<void> {
  return new Promise((resolve) => {
    const finish = (): void => {
      clearTimeout(timer);
      resolve();
    };
    const timer = setTimeout(finish, progressTimeoutMs);
    call.onAnswered = () => {
      if (call.answered >= sequence) finish();
    };
    call.onAnswered();
  });
}
