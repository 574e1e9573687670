import { normalizeEvent } from '#main/lib/cloud-tasks/connection/session-events.ts';
import {
  type CloudRecord,
  decodeCloudRecords,
  type TurnError,
} from '#main/lib/cloud-tasks/records/decode-records.ts';
import { CloudProjector } from '#main/lib/cloud-tasks/records/project-records.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { silentLogger } from '#shared/logger.ts';

/** What a page has to know of an answer: all parts in their order, and the contents of those that it does not have. */
export interface AnswerChange {
  partIds: string[];
  parts: TurnViewPart[];
  /** Why the assistant has failed. */
  error?: TurnError;
}

interface AnswerContent {
  /** JSON lines in Base64, as a message has them. */
  text: string;
  /** How much of the text the service has left out because it is known. */
  offset?: number;
  /** The revision of the message. */
  revision: number;
}

const newline = 0x0a;

/**
 * Makes the parts of an answer from the events of its turn. While the answer grows, only what is new is decoded. The last
 * line may still be replaced by one with a longer text.
 */
export class AnswerReader {
  readonly #projector = new CloudProjector();
  /** The revision with which each part has last changed. */
  readonly #revisions = new WeakMap<TurnViewPart, number>();
  #parts: readonly TurnViewPart[] = [];
  #error: TurnError | undefined;
  #revision = -1;
  /** The length of the text before the last line, in whole groups of Base64. */
  #knownLength = 0;
  /** The bytes between that and the last line. */
  #gap = 0;
  #last: { eventId: string; textLength: number } | undefined;
  #turnId: string | undefined;

  /** How much of the text the service can leave out next time. */
  get knownLength(): number {
    return this.#knownLength;
  }

  /** Reads the content of a message. Returns false if it does not continue what was read before. */
  read({ text, offset = 0, revision }: AnswerContent): boolean {
    // Two pages can read the same message, and the answers can overtake each other.
    if (revision <= this.#revision) return true;
    if (offset > this.#knownLength) return false;
    const start = this.#knownLength - offset;
    const bytes = Buffer.from(text.slice(start), 'base64').subarray(this.#gap);
    const events = readEvents(bytes);
    if (this.#last && events[0]?.eventId !== this.#last.eventId) return false;
    for (const event of events) for (const record of decodeCloudRecords([event])) this.#add(record);
    this.#noteLastLine(bytes, events.at(-1)?.eventId);

    const { messages, turns } = this.#projector.project();
    for (const part of this.#projector.takeChangedParts()) this.#revisions.set(part, revision);
    this.#parts = messages.flatMap(({ role, parts }) => (role === 'assistant' ? parts : []));
    this.#error = [...turns.values()].at(-1)?.error;
    this.#revision = revision;
    return true;
  }

  /** Returns what has changed since the revision, which is that of the conversation as the page knows it. */
  getChanges(afterRevision = -1): AnswerChange {
    return {
      partIds: this.#parts.map(({ partId }) => partId),
      parts: this.#parts.filter((part) => (this.#revisions.get(part) ?? 0) > afterRevision),
      ...(this.#error && { error: this.#error }),
    };
  }

  #add(record: CloudRecord): void {
    const { eventId, turnId, kind } = record;
    const isText = kind === 'text' || kind === 'reasoning';
    if (eventId === this.#last?.eventId) {
      const added = isText ? record.text.slice(this.#last.textLength) : '';
      if (isText && added !== '') this.#projector.add({ ...record, text: added });
      this.#last.textLength += added.length;
      return;
    }
    if (turnId !== undefined && turnId !== this.#turnId) {
      this.#turnId = turnId;
      // The log of an answer may lack the question, with which a turn begins.
      if (kind !== 'prompt')
        this.#projector.add({ kind: 'prompt', prompt: [], eventId: turnId, turnId });
    }
    this.#projector.add(record);
    this.#last = { eventId, textLength: isText ? record.text.length : 0 };
  }

  /** The next reading begins with the last line, because it may have grown by then. */
  #noteLastLine(bytes: Buffer, eventId: string | undefined): void {
    if (eventId === undefined) return;
    // An event that no view shows ends the growth of the one before it.
    if (eventId !== this.#last?.eventId) this.#last = { eventId, textLength: 0 };
    const end = bytes.at(-1) === newline ? bytes.length - 1 : bytes.length;
    const lastLine = this.#gap + bytes.subarray(0, end).lastIndexOf(newline) + 1;
    const groups = Math.floor(lastLine / 3);
    this.#knownLength += groups * 4;
    this.#gap = lastLine - groups * 3;
  }
}

function readEvents(bytes: Buffer) {
  return bytes
    .toString()
    .split('\n')
    .flatMap((line) => {
      const entry = line === '' ? undefined : parseJson(line);
      if (!isRecord(entry) || !isRecord(entry.event)) return [];
      return normalizeEvent(entry.event, '', 'http', silentLogger) ?? [];
    });
}
