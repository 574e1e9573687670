import {
  appError,
  isAppError,
  messageTooLarge,
  resourcesExhausted,
  RPC_INVALID_PARAMS,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import { copyJson, measureJson } from '#shared/embedded-apps/json-data.ts';
import { canonicalJsonRpcMessage, type JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { CONTROL_SEND_SLOTS, type RequestLimits } from '#shared/embedded-apps/options.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** A reserved value. It counts against the connection's budget until its last reference is released. */
export class MessageLease<Value = unknown> {
  #held: { value: Value } | undefined;
  #references = 1;
  readonly #free: Dispose;

  constructor(value: Value, free: Dispose) {
    this.#held = { value };
    this.#free = free;
  }

  get value(): Value {
    return this.#assertHeld().value;
  }

  retain(): void {
    this.#assertHeld();
    this.#references += 1;
  }

  release(): void {
    if (!this.#held) return;
    this.#references -= 1;
    if (this.#references > 0) return;
    this.#held = undefined;
    this.#free();
  }

  #assertHeld(): { value: Value } {
    if (this.#held) return this.#held;
    throw appError('ConnectionStateError', 'Message lease has been released');
  }
}

/**
 * Counts the bytes and the pending sends of one connection. Ordinary traffic cannot use the last message's worth
 * of bytes nor the last slots, so that answers and cancellations always get through.
 */
export class MessageBudget {
  readonly #limits: RequestLimits;
  #retainedBytes = 0;
  #pendingSends = 0;

  constructor(limits: RequestLimits) {
    this.#limits = limits;
  }

  get retainedBytes(): number {
    return this.#retainedBytes;
  }

  /** Reserves plain JSON data. Unless `copy` is false, the lease holds a copy that the caller cannot change. */
  reserve<Value>(value: Value, { control = false, copy = true } = {}): MessageLease<Value> {
    const bytes = this.measure(value);
    this.#add(bytes, control);
    if (!copy) return this.#lease(value, bytes);
    const copyValue = (): Value => {
      try {
        return copyJson(value);
      } catch {
        throw notJson();
      }
    };
    return this.#leaseCopy(copyValue, bytes, control, this.#limits.maxMessageBytes);
  }

  /** Reserves an outgoing message in its canonical form. */
  reserveOutgoing(
    message: unknown,
    control: boolean,
    limit = this.#limits.maxMessageBytes,
  ): MessageLease<JsonRpcMessage> {
    try {
      const bytes = this.measure(message, limit);
      this.#add(bytes, control);
      return this.#leaseCopy(() => canonicalJsonRpcMessage(message), bytes, control, limit);
    } catch (error) {
      if (isAppError(error, 'ResourceLimitError')) throw error;
      throw appError('ProtocolError', 'Invalid outgoing JSON-RPC message', { cause: error });
    }
  }

  /** Returns the size of plain JSON data. Throws if it is something else or larger than a message may be. */
  measure(value: unknown, limit = this.#limits.maxMessageBytes): number {
    const bytes = tryMeasure(value, limit);
    if (bytes === undefined) throw notJson();
    if (bytes > limit) throw messageTooLarge();
    return bytes;
  }

  hasFreeSendSlot(control: boolean): boolean {
    const reserved = control ? 0 : CONTROL_SEND_SLOTS;
    return this.#pendingSends < this.#limits.maxPendingSends - reserved;
  }

  /** Takes a slot for a message that the transport has not accepted. Returns a function that gives it back once. */
  takeSendSlot(control: boolean): Dispose {
    if (!this.hasFreeSendSlot(control)) throw resourcesExhausted();
    this.#pendingSends += 1;
    let isHeld = true;
    return () => {
      if (isHeld) this.#pendingSends -= 1;
      isHeld = false;
    };
  }

  #add(bytes: number, control: boolean): void {
    const { maxRetainedMessageBytes, maxMessageBytes } = this.#limits;
    const available = maxRetainedMessageBytes - (control ? 0 : maxMessageBytes);
    if (this.#retainedBytes + bytes > available) throw resourcesExhausted();
    this.#retainedBytes += bytes;
  }

  /** Replaces a reservation of `bytes` by one of the copy. The value may have changed since it was measured. */
  #leaseCopy<Value>(
    copy: () => Value,
    bytes: number,
    control: boolean,
    limit: number,
  ): MessageLease<Value> {
    let value: Value;
    try {
      value = copy();
    } finally {
      this.#retainedBytes -= bytes;
    }
    const copiedBytes = this.measure(value, limit);
    this.#add(copiedBytes, control);
    return this.#lease(value, copiedBytes);
  }

  #lease<Value>(value: Value, bytes: number): MessageLease<Value> {
    return new MessageLease(value, () => {
      this.#retainedBytes -= bytes;
    });
  }
}

const notJson = (): Error => new RpcError(RPC_INVALID_PARAMS, 'Expected JSON data');

function tryMeasure(value: unknown, limit: number): number | undefined {
  try {
    return measureJson(value, limit);
  } catch {
    return undefined; // A member could not be read.
  }
}

/** Everything that one request keeps alive. Each JSON object is counted once, however often it is held. */
export class HeldValues {
  readonly #budget: MessageBudget;
  readonly #leases: MessageLease[] = [];
  readonly #known = new WeakSet<object>();
  #isReleased = false;

  constructor(budget: MessageBudget) {
    this.#budget = budget;
  }

  hold(value: unknown, control = false): void {
    if (value === undefined || this.#isKnown(value)) return;
    this.adopt(this.#budget.reserve(value, { control, copy: false }));
  }

  /** Takes over a lease. Its value and everything inside it counts as held. */
  adopt(lease: MessageLease): void {
    if (this.#isReleased) {
      lease.release(); // Work that outlives its connection must not keep memory.
      return;
    }
    this.#leases.push(lease);
    const waiting = [lease.value];
    while (waiting.length > 0) {
      const value = waiting.pop();
      if (typeof value !== 'object' || value === null || this.#known.has(value)) continue;
      this.#known.add(value);
      for (const member of Object.values(value)) waiting.push(member);
    }
  }

  release(): void {
    this.#isReleased = true;
    for (const lease of this.#leases.splice(0)) lease.release();
  }

  #isKnown(value: unknown): boolean {
    return typeof value === 'object' && value !== null && this.#known.has(value);
  }
}
