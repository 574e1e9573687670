import { randomUUID } from 'node:crypto';
import { closeSync, existsSync, openSync, readFileSync, readSync, truncateSync } from 'node:fs';
import {
  MAX_FRAME_BYTES,
  SESSION_METHOD,
  type SessionEvent,
} from '#shared/cloud-sessions/protocol.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { cutText } from '#shared/cut-text.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Leaves room for the frame around the event. */
const maxEventBytes = MAX_FRAME_BYTES - 1024;
const maxBatchBytes = MAX_FRAME_BYTES;
const newline = 0x0a;

interface Options {
  file: string;
  /** Waits for the disk if `isDurable`. */
  append: (file: string, text: string, isDurable: boolean) => void;
  /** Called for each stored event when the log opens, with its JSON text in Latin-1, and selects those to parse. */
  isRelevant: (line: string) => boolean;
  /** Called for the selected events, then for each new one. */
  onEvent: (event: SessionEvent) => void;
}

/** Stores the events of a session as lines of JSON. Only their positions stay in memory. */
export class EventLog {
  readonly #options: Options;
  /** Where each line ends in the file, after its line feed. */
  readonly #ends: number[] = [];
  readonly #appended = new Emitter();

  constructor(options: Options) {
    this.#options = options;
    const content = existsSync(options.file) ? readFileSync(options.file) : Buffer.alloc(0);
    // In Latin-1, a position in the text is one in the file.
    const text = content.toString('latin1');
    const ends = this.#ends;
    let start = 0;
    for (let end; (end = content.indexOf(newline, start)) !== -1; start = end + 1) {
      const event = options.isRelevant(text.slice(start, end)) && parseLine(content, start, end);
      if (event) options.onEvent(event);
      ends.push(end + 1);
    }
    // A crash can tear the last line, and a power failure can leave zeros in the last ones.
    while (ends.length > 0 && !parseLine(content, ends.at(-2) ?? 0, ends.at(-1)!)) ends.pop();
    const size = ends.at(-1) ?? 0;
    // The next event would be appended to the torn line.
    if (size < content.length) truncateSync(options.file, size);
  }

  get lastSeqId(): number {
    return this.#ends.length;
  }

  append(message: object, turnId: string | null): SessionEvent {
    const event = {
      jsonrpc: '2.0',
      ...message,
      _meta: {
        ...('_meta' in message && isRecord(message._meta) && message._meta),
        event_id: randomUUID(),
        seq_id: this.lastSeqId + 1,
        turn_id: turnId,
        created_at: new Date().toISOString(),
      },
    } as SessionEvent;
    const line = `${toBoundedJson(event)}\n`;
    const size = this.#ends.at(-1) ?? 0;
    try {
      // A prompt must not be lost once it is accepted. Updates are too many to wait for.
      this.#options.append(this.#options.file, line, event.method !== SESSION_METHOD.update);
    } catch (error) {
      // A full disk can take the first part of the line.
      if (existsSync(this.#options.file)) truncateSync(this.#options.file, size);
      throw error;
    }
    this.#ends.push(size + Buffer.byteLength(line));
    this.#options.onEvent(event);
    this.#appended.emit();
    return event;
  }

  /** Returns the JSON texts of the next events, up to about a megabyte. */
  read(afterSeqId: number): string[] {
    const start = this.#ends[afterSeqId - 1] ?? 0;
    let last = afterSeqId;
    while (
      last < this.lastSeqId &&
      (last === afterSeqId || this.#ends[last]! - start <= maxBatchBytes)
    )
      last += 1;
    if (last === afterSeqId) return [];
    const content = Buffer.alloc(this.#ends[last - 1]! - start);
    const descriptor = openSync(this.#options.file, 'r');
    try {
      readSync(descriptor, content, 0, content.length, start);
    } finally {
      closeSync(descriptor);
    }
    return content.toString('utf8', 0, content.length - 1).split('\n');
  }

  /**
   * Yields the events after a position in batches, and then each new one, until `signal` aborts. A slow reader holds up
   * nobody, because it continues from the file.
   */
  async *follow(afterSeqId: number, signal: AbortSignal): AsyncGenerator<string[], void> {
    let position = afterSeqId;
    while (!signal.aborted) {
      const events = this.read(position);
      position += events.length;
      if (events.length > 0) yield events;
      else await this.#nextAppend(signal);
    }
  }

  #nextAppend(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const finish = (): void => {
        stopListening();
        signal.removeEventListener('abort', finish);
        resolve();
      };
      const stopListening = this.#appended.on(finish);
      signal.addEventListener('abort', finish);
    });
  }
}

function parseLine(content: Buffer, start: number, end: number): SessionEvent | undefined {
  const event = parseJson(content.toString('utf8', start, end));
  return isRecord(event) ? (event as SessionEvent) : undefined;
}

/** Returns JSON that fits into a frame. Cuts the longest texts of a larger message, such as the output of a command. */
function toBoundedJson(event: SessionEvent): string {
  let json = JSON.stringify(event);
  for (let length = maxEventBytes / 4; Buffer.byteLength(json) > maxEventBytes; length /= 4) {
    if (length < 64) throw new Error('The message is too large for the log');
    json = JSON.stringify(event, (_key, value: unknown) =>
      typeof value === 'string' && value.length > length ? `${cutText(value, length)}…` : value,
    );
  }
  return json;
}
