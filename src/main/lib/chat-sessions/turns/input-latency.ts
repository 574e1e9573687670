import type { HostOperationRecord } from '#main/lib/observability/traces/host-operations.ts';

const MAX_TRACKED_INPUTS = 500;

interface InputNote {
  inputId: string;
  subChatId: string;
  receivedAtMs: number;
  queuedAtMs?: number;
  dispatchedAtMs?: number;
}

type Dispatch = Required<Pick<InputNote, 'inputId' | 'subChatId' | 'dispatchedAtMs'>>;

/** Remembers when inputs were received, queued and dispatched. */
export class TurnInputLatencyTracker {
  readonly #notes = new Map<string, InputNote>();
  /** Dispatches that were reported before the receipt of their input. */
  readonly #early = new Map<string, Dispatch>();

  noteTurnInputReceived(note: Omit<InputNote, 'dispatchedAtMs'>): void {
    const { inputId, subChatId } = note;
    if (!inputId || !subChatId || this.#notes.has(inputId)) return;
    makeRoom(this.#notes);
    const early = this.#early.get(inputId);
    this.#early.delete(inputId);
    this.#notes.set(inputId, { ...note, ...(early?.subChatId === subChatId && early) });
  }

  /** Only the first dispatch of an input counts. */
  noteTurnInputDispatched(dispatch: Dispatch): void {
    const { inputId, subChatId, dispatchedAtMs } = dispatch;
    const note = this.#notes.get(inputId);
    if (note?.subChatId === subChatId) note.dispatchedAtMs ??= dispatchedAtMs;
    if (note || this.#early.has(inputId)) return;
    makeRoom(this.#early);
    this.#early.set(inputId, dispatch);
  }

  find(inputId: string): Readonly<InputNote> | undefined {
    return this.#notes.get(inputId);
  }
}

/** Returns the trace records of an input's way to its turn. */
export function buildTurnInputOperations(
  { receivedAtMs, queuedAtMs, dispatchedAtMs }: InputNote,
  turn: Pick<HostOperationRecord, 'sessionId' | 'turnId'>,
  { state, atMs }: { state: string; atMs: number },
): HostOperationRecord[] {
  const result = state === 'consumed' ? 'succeeded' : state === 'denied' ? 'denied' : 'failed';
  const input = {
    name: 'agent.input',
    startedAtMs: receivedAtMs,
    endedAtMs: atMs,
    result,
  } as const;
  if (queuedAtMs === undefined) return [{ ...turn, ...input }];
  const queue = { name: 'agent.queue', startedAtMs: queuedAtMs, endedAtMs: dispatchedAtMs ?? atMs };
  return [
    { ...turn, ...input },
    { ...turn, ...queue, result: 'succeeded' },
  ];
}

function makeRoom(notes: Map<string, unknown>): void {
  const [oldest = ''] = notes.keys();
  if (notes.size >= MAX_TRACKED_INPUTS) notes.delete(oldest);
}
