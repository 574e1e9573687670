import { randomUUID } from 'node:crypto';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type NativeCaptureEvent,
  type NativeCaptureOpening,
  nativeCaptureOptionsSchema,
  type NativeCaptureSignal,
  type NativeClockSample,
  type NativeStopReport,
} from '#shared/voice/native-capture.ts';
import type { CaptureBudget, NativeRecordingSession, RecordingListener } from './kxaudio-module.ts';

/** The document that opens a capture. */
export interface NativeCaptureOwner {
  readonly documentId: string;
  /** Whether the identity and the trust that admitted the document still hold. */
  authorized: () => boolean;
  documentCurrent: () => boolean;
  emit: (event: NativeCaptureEvent) => void;
  onRegistered?: (token: string) => void;
}

type Caller = Pick<NativeCaptureOwner, 'documentId'>;
type Opened = Extract<NativeCaptureOpening, { kind: 'opened' }>;
type Rejected = Extract<NativeCaptureOpening, { kind: 'rejected' }>;

interface Deps {
  createSession: (listener: RecordingListener) => NativeRecordingSession;
  readNativeClock: () => number;
  log: Pick<CategoryLogger, 'warn' | 'debug'>;
}

interface CaptureEntry {
  readonly owner: NativeCaptureOwner;
  readonly operationId: string;
  readonly token: string;
  readonly budget: CaptureBudget;
  session?: NativeRecordingSession;
  started: boolean;
  /** Whether the page may read the clock while the capture runs. */
  liveClock: boolean;
  closed: boolean;
  finish?: Promise<NativeStopReport>;
  /** The size of each delivery that the page has not acknowledged. */
  readonly pending: Map<number, number>;
  deliveries: number;
  /** Present while finishing waits for acknowledgements. */
  drain?: OneShot<void>;
  error?: CodedError;
}

const audioUnitMs = 60;

/** The codes that may stand in the log. The host could put anything into others. */
const diagnosticCodes: ReadonlySet<string> = new Set([
  'ASR_NATIVE_INVALID_ARGUMENT',
  'ASR_NATIVE_UNAVAILABLE',
  'ASR_NATIVE_STALE',
  'ASR_NATIVE_INVALID_OBSERVATION_TIME',
  'ASR_CAPTURE_NOT_STARTED',
  'SDK_BACKPRESSURE',
]);

/** Records the microphone with the native audio host, for one page at a time. */
export class NativeVoiceCaptureService {
  readonly #deps: Deps;
  readonly #entries = new Map<string, CaptureEntry>();
  #active: CaptureEntry | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** With `{ clockSample: true }` as `extra`, the reply tells between which times of the host the capture was opened. */
  tryOpen(
    owner: NativeCaptureOwner,
    operationId: string,
    options: unknown,
    extra?: unknown,
  ): NativeCaptureOpening {
    const wantsClock = isPlainRecord(extra) && extra.clockSample === true;
    const beforeMs = wantsClock ? this.#tryReadClock() : undefined;
    const budget = prepareOpen(operationId, options);
    if ('kind' in budget) return budget;
    if (extra !== undefined && !(wantsClock && isObservedStream(budget))) return invalidArgument;
    const { opening } = this.#register(owner, operationId, budget);
    const afterMs = beforeMs === undefined ? undefined : this.#tryReadClock();
    if (beforeMs === undefined || afterMs === undefined) return opening;
    return { ...opening, clock: { beforeMs, afterMs } };
  }

  /** Also starts the capture. A failure to start arrives as an event. */
  openAndStart(
    owner: NativeCaptureOwner,
    operationId: string,
    options: unknown,
  ): NativeCaptureOpening {
    const beforeMs = this.#tryReadClock() ?? NaN;
    const budget = prepareOpen(operationId, options);
    if ('kind' in budget) return budget;
    if (!isObservedStream(budget)) return invalidArgument;
    const clock = { beforeMs, afterMs: this.#tryReadClock() ?? NaN };
    if (!isSoundSample(clock)) return { kind: 'rejected', code: 'ASR_NATIVE_UNAVAILABLE' };
    const { entry, opening } = this.#register(owner, operationId, budget);
    if (this.#active === entry && !entry.closed) {
      entry.started = true;
      entry.liveClock = true;
      entry.session?.start().catch(() => {});
    }
    return { ...opening, clock, startRequested: true };
  }

  async start(caller: Caller, token: string): Promise<void> {
    const entry = this.#ownAuthorized(caller, token);
    if (entry.error) throw entry.error;
    if (entry.started) throw new CodedError('ASR_NATIVE_INVALID_ARGUMENT');
    entry.started = true;
    try {
      await entry.session?.start();
    } catch (error) {
      this.#fail(entry, errorCode(error) ?? 'ASR_NATIVE_CAPTURE_FAILED');
    }
    if (entry.error) throw entry.error;
    if (entry.closed) throw new CodedError('ASR_NATIVE_STALE');
    entry.liveClock = true;
  }

  readClock(caller: Caller, token: string): NativeClockSample {
    const entry = this.#own(caller, token);
    let beforeMs = NaN;
    let failure: { error: unknown } | undefined;
    try {
      beforeMs = this.#deps.readNativeClock();
    } catch (error) {
      failure = { error };
    }
    this.#assertAuthorized(entry);
    if (entry.closed || entry.finish || (entry.started && !entry.liveClock)) {
      throw new CodedError('ASR_NATIVE_STALE');
    }
    if (failure) throw failure.error;
    const clock = { beforeMs, afterMs: this.#deps.readNativeClock() };
    if (!isSoundSample(clock)) throw new CodedError('ASR_NATIVE_INVALID_OBSERVATION_TIME');
    return clock;
  }

  /**
   * Stops the capture and resolves once the page has acknowledged all audio. Calls during that time return the same
   * promise.
   */
  finish(caller: Caller, token: string): Promise<NativeStopReport> {
    const entry = this.#ownAuthorized(caller, token);
    if (entry.finish) return entry.finish;
    if (entry.error) {
      this.#reap(entry);
      throw entry.error;
    }
    if (!entry.started) {
      this.#cancelEntry(entry);
      throw new CodedError('ASR_CAPTURE_NOT_STARTED');
    }
    entry.finish = this.#finish(entry);
    return entry.finish;
  }

  /** Does nothing if the capture has ended. */
  cancel(caller: Caller, token: string): void {
    const entry = this.#find(caller, token);
    if (entry) this.#cancelEntry(entry);
  }

  /** Says that the page has taken a delivery. Does nothing if the capture has ended. */
  ack(caller: Caller, token: string, delivery: number): void {
    const entry = this.#find(caller, token);
    if (!entry) return;
    entry.pending.delete(delivery);
    if (entry.pending.size === 0) entry.drain?.resolve();
  }

  /** Ends the captures whose page has gone or may no longer record. */
  cancelStale(): void {
    for (const entry of Array.from(this.#entries.values())) {
      if (!isOwned(entry)) this.#cancelEntry(entry);
    }
  }

  dispose(): void {
    for (const entry of Array.from(this.#entries.values())) this.#cancelEntry(entry);
  }

  #register(
    owner: NativeCaptureOwner,
    operationId: string,
    budget: CaptureBudget,
  ): { entry: CaptureEntry; opening: Opened } {
    // There is one microphone. A capture that is finishing has released it.
    if (this.#active && !this.#active.finish) this.#fail(this.#active, 'ASR_NATIVE_STALE');
    for (const entry of Array.from(this.#entries.values())) if (entry.error) this.#reap(entry);
    const token = randomUUID();
    const entry: CaptureEntry = {
      owner,
      operationId,
      token,
      budget,
      started: false,
      liveClock: false,
      closed: false,
      pending: new Map(),
      deliveries: 0,
    };
    entry.session = this.#deps.createSession({
      budget,
      onSignal: (signal) => this.#deliver(entry, signal),
      onFailure: (code) => this.#fail(entry, code),
    });
    this.#entries.set(token, entry);
    this.#active = entry;
    try {
      owner.onRegistered?.(token);
    } catch (error) {
      this.#cancelEntry(entry);
      throw error;
    }
    return { entry, opening: { kind: 'opened', token } };
  }

  #deliver(entry: CaptureEntry, signal: NativeCaptureSignal): void {
    if (entry.closed) return;
    if (!isOwned(entry)) {
      this.#cancelEntry(entry);
      return;
    }
    const { owner, token, operationId, pending } = entry;
    if (signal.type !== 'audio') {
      owner.emit({ ...signal, token, operationId });
      return;
    }
    const delivery = (entry.deliveries += 1);
    pending.set(delivery, signal.data.byteLength);
    if (isOverBudget(entry)) this.#fail(entry, 'SDK_BACKPRESSURE');
    else owner.emit({ ...signal, token, operationId, delivery });
  }

  async #finish(entry: CaptureEntry): Promise<NativeStopReport> {
    let report: NativeStopReport | undefined;
    try {
      report = await entry.session?.finish();
      if (!entry.closed && entry.pending.size > 0) {
        entry.drain = new OneShot();
        await entry.drain.promise;
      }
    } catch (error) {
      this.#fail(entry, errorCode(error) ?? 'ASR_NATIVE_CAPTURE_FAILED');
    }
    if (entry.error) {
      this.#reap(entry);
      throw entry.error;
    }
    if (!report || entry.closed || !isOwned(entry)) {
      this.#cancelEntry(entry);
      throw new CodedError('ASR_NATIVE_STALE');
    }
    entry.closed = true;
    this.#reap(entry);
    return report;
  }

  /** Keeps the entry, so that finishing it throws the first error. */
  #fail(entry: CaptureEntry, code: string): void {
    if (entry.closed) return;
    entry.error ??= new CodedError('ASR_NATIVE_CAPTURE_FAILED', { message: code });
    this.#stop(entry);
    const { owner, token, operationId } = entry;
    try {
      const known = diagnosticCodes.has(code) ? code : 'ASR_NATIVE_CAPTURE_FAILED';
      this.#deps.log.warn('Native voice capture failed', { stage: 'failure', code: known });
      if (owner.documentCurrent()) owner.emit({ type: 'failed', token, operationId, code });
    } catch {
      // The page may be closing. Its capture has ended already.
    }
  }

  #cancelEntry(entry: CaptureEntry): void {
    this.#reap(entry);
    this.#stop(entry);
  }

  /** Stops recording at once. */
  #stop(entry: CaptureEntry): void {
    if (entry.closed) return;
    entry.closed = true;
    if (this.#active === entry) this.#active = undefined;
    entry.drain?.resolve();
    this.#cancelSession(entry).catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      this.#deps.log.debug('Failed to cancel a native recording', data);
    });
  }

  async #cancelSession({ session }: CaptureEntry): Promise<void> {
    await session?.cancel();
  }

  #reap(entry: CaptureEntry): void {
    this.#entries.delete(entry.token);
    if (this.#active === entry) this.#active = undefined;
  }

  #find({ documentId }: Caller, token: string): CaptureEntry | undefined {
    const entry = this.#entries.get(token);
    return entry?.owner.documentId === documentId ? entry : undefined;
  }

  #own(caller: Caller, token: string): CaptureEntry {
    const entry = this.#find(caller, token);
    if (!entry) throw new CodedError('ASR_NATIVE_STALE');
    return entry;
  }

  #ownAuthorized(caller: Caller, token: string): CaptureEntry {
    const entry = this.#own(caller, token);
    this.#assertAuthorized(entry);
    return entry;
  }

  #assertAuthorized(entry: CaptureEntry): void {
    if (entry.owner.authorized()) return;
    this.#cancelEntry(entry);
    throw new CodedError('ASR_NATIVE_STALE');
  }

  #tryReadClock(): number | undefined {
    try {
      return this.#deps.readNativeClock();
    } catch {
      return undefined;
    }
  }
}

const invalidArgument: Rejected = { kind: 'rejected', code: 'ASR_NATIVE_INVALID_ARGUMENT' };

function prepareOpen(operationId: unknown, options: unknown): CaptureBudget | Rejected {
  if (typeof operationId !== 'string' || !/^.{1,200}$/.test(operationId)) return invalidArgument;
  return nativeCaptureOptionsSchema.safeParse(options).data ?? invalidArgument;
}

function isObservedStream({ streamOnly, observePCM }: CaptureBudget): boolean {
  return streamOnly && observePCM;
}

function isOwned({ owner }: CaptureEntry): boolean {
  return owner.authorized() && owner.documentCurrent();
}

function isSoundSample({ beforeMs, afterMs }: NativeClockSample): boolean {
  return (
    Number.isFinite(beforeMs) && Number.isFinite(afterMs) && 0 <= beforeMs && beforeMs <= afterMs
  );
}

function isOverBudget({ pending, budget }: CaptureEntry): boolean {
  const { maxUnits, maxAudioMs, maxBytes } = budget.sourceBufferBudget;
  let bytes = 0;
  for (const size of pending.values()) bytes += size;
  return pending.size > maxUnits || pending.size * audioUnitMs > maxAudioMs || bytes > maxBytes;
}
