import { SESSION_METHOD, type SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { cutText } from '#shared/cut-text.ts';
import { isRecord } from '#shared/json.ts';
import type { EventLog } from '../sessions/event-log.ts';
import { readHistory } from '../sessions/history.ts';

/** The inputs and outputs of tools can be much longer than anybody reads in a conversation. */
const maxTextLength = 4000;
/** From here on, the steps of a long turn keep only the beginnings of their texts, and later ones are left out. */
const shortLength = 256 * 1024;
const maxLength = 1024 * 1024;
const maxShortTextLength = 200;
const eventsPerPage = 1000;

interface Line {
  json: string;
  /** What the assistant says to the members. */
  said: string | undefined;
}

/**
 * What an assistant has said and done in a turn, read from the log of its session. It only grows: apart from the last line,
 * whose text can become longer, none of its `lines` changes.
 */
export class AnswerContent {
  readonly #log: EventLog;
  #position: number;
  readonly #lines: Line[] = [];
  #length = 0;
  /** May still be growing. */
  #last: Line | undefined;

  /** `position` is that of the prompt. */
  constructor(log: EventLog, position: number) {
    this.#log = log;
    this.#position = position;
  }

  /** The assistant's words, without its steps. */
  get text(): string {
    return this.#all.flatMap(({ said }) => said ?? []).join('\n\n');
  }

  /** The lines of the message's `structuredContent`. */
  get lines(): string[] {
    return this.#all.map(({ json }) => json);
  }

  /** Adds what the log has gained. */
  update(): void {
    const events: SessionEvent[] = [];
    for (let cursor: string | null = String(this.#position); cursor !== null;) {
      const page = readHistory(this.#log, Number(cursor), eventsPerPage);
      events.push(...page.events);
      cursor = page.next_cursor;
    }
    for (const [index, event] of events.entries()) {
      const line = toLine(event, this.#length);
      const isLast = index === events.length - 1;
      this.#last = isLast ? line : undefined;
      if (isLast) this.#position = event._meta.seq_id - 1;
      else if (line) {
        this.#lines.push(line);
        this.#length += line.json.length;
      }
    }
  }

  get #all(): Line[] {
    return this.#last ? [...this.#lines, this.#last] : this.#lines;
  }
}

/** Returns lines as the `structuredContent` of a message. */
export function encodeLines(lines: readonly string[]): string {
  return Buffer.from(lines.join('\n')).toString('base64');
}

/** Returns undefined if the event is left out. `length` is that of the lines before it. */
function toLine(event: SessionEvent, length: number): Line | undefined {
  const isUpdate = event.method === SESSION_METHOD.update;
  const update = isUpdate ? event.params?.update : undefined;
  const { sessionUpdate, content } = isRecord(update) ? update : {};
  const isSpeech = sessionUpdate === 'agent_message_chunk' && isRecord(content);
  // The message names its files, which by then lie in the drive.
  if (isSpeech && content.type === 'resource_link') return undefined;
  if (isSpeech && typeof content.text === 'string')
    return { json: JSON.stringify({ event }), said: content.text };
  if (isUpdate && length > maxLength) return undefined;
  const maxText = length > shortLength ? maxShortTextLength : maxTextLength;
  const json = JSON.stringify({ event }, (_key, value: unknown) =>
    typeof value === 'string' && value.length > maxText ? `${cutText(value, maxText)}…` : value,
  );
  return { json, said: undefined };
}
