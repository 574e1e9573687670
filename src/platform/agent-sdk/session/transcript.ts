import { randomUUID } from 'node:crypto';
import { constants, type FileHandle, mkdir, open, readFile, truncate } from 'node:fs/promises';
import path from 'node:path';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { isRecord, jsonStringChunks, parseJson } from '#shared/json.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { ConversationMessage } from '../model/request.ts';
import type { AnswerMessage, Conversation } from './conversation.ts';
import {
  type TranscriptEntry,
  type TranscriptRecord,
  readTranscript,
} from './transcript-format.ts';

interface TranscriptOptions {
  sessionId: string;
  cwd: string;
}

/**
 * Stores a session's conversation as JSON lines. Compacted messages stay in the file, and an answer is saved
 * while it is still streaming.
 */
export class Transcript implements Conversation {
  /** Used to truncate the file, because Windows refuses that on a handle that was opened for appending. */
  readonly #path: string;
  readonly #file: FileHandle;
  readonly #options: TranscriptOptions;
  readonly #entries: TranscriptEntry[];
  readonly #writing = new KeyedMutex();
  /** Holds the lines that could not be written. The next write starts with them, so that none is missing. */
  #unwritten: LineSegment[] = [];

  private constructor(
    path: string,
    file: FileHandle,
    options: TranscriptOptions,
    entries: TranscriptEntry[],
  ) {
    this.#path = path;
    this.#file = file;
    this.#options = options;
    this.#entries = entries;
  }

  /** Opens the transcript, and continues the file if it exists. */
  static async open(
    file: string,
    options: TranscriptOptions & { mustExist: boolean },
  ): Promise<Transcript> {
    const create = options.mustExist ? 0 : constants.O_CREAT;
    if (create) await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    const handle = await open(file, constants.O_RDWR | constants.O_APPEND | create, 0o600);
    try {
      const bytes = await handle.readFile();
      // A crash can leave half a line at the end, and the next record must not be appended to it.
      const end = bytes.lastIndexOf('\n') + 1;
      if (end < bytes.length) await truncate(file, end);
      const entries = await readTranscript(bytes.toString('utf8', 0, end));
      return new Transcript(file, handle, options, entries);
    } catch (error) {
      await handle.close();
      throw error;
    }
  }

  get messages(): ConversationMessage[] {
    const start = this.#entries.findLastIndex((entry) => entry.type === 'system') + 1;
    return this.#entries
      .slice(start)
      .flatMap((entry) => (entry.type === 'system' ? [] : [entry.message]));
  }

  async append(message: SdkUserMessage | AnswerMessage): Promise<void> {
    const { type, uuid, message: body } = message;
    // A message that is resent after a failure gets a new id, because ids must be unique.
    const isKnown = this.#entries.some((entry) => entry.uuid === uuid);
    await this.#add({
      type,
      ...this.#metadata(isKnown ? undefined : uuid),
      ...(type === 'user' && message.isSynthetic
        ? { isSynthetic: true, origin: message.origin }
        : {}),
      message: body,
    });
  }

  async startOver(summary: SdkUserMessage): Promise<void> {
    await this.#add({ type: 'system', subtype: 'compaction', ...this.#metadata() });
    await this.append(summary);
  }

  async keepPartial(uuid: string, text: string): Promise<void> {
    if (text !== '') await this.#write({ type: 'partial-answer', ...this.#metadata(uuid), text });
  }

  /**
   * Removes the user message and everything after it. Returns the id of the last remaining entry, null if none
   * remains, or undefined if there is no such message.
   */
  async rewind(userMessageId: string): Promise<string | null | undefined> {
    const index = this.#entries.findIndex(
      (entry) => entry.type === 'user' && entry.uuid === userMessageId,
    );
    if (index === -1) return undefined;
    // Memory changes and both writes are queued before any wait, because a background task may append at any
    // moment.
    this.#entries.splice(index);
    const leafUuid = this.#entries.at(-1)?.uuid ?? null;
    const { sessionId } = this.#options;
    await Promise.all([
      this.#writing.run('file', () => this.#cutBefore(userMessageId)),
      this.#write({ type: 'active-leaf', sessionId, leafUuid, explicit: true, rewound: true }),
    ]);
    return leafUuid;
  }

  async close(): Promise<void> {
    await this.#writing.run('file', () => this.#file.close());
  }

  async #cutBefore(uuid: string): Promise<void> {
    let position = 0;
    for (const line of (await readFile(this.#path, 'utf8')).split('\n')) {
      const record = parseJson(line);
      if (isRecord(record) && record['uuid'] === uuid) return truncate(this.#path, position);
      position += Buffer.byteLength(line) + 1;
    }
  }

  #metadata(uuid: string = randomUUID()) {
    return {
      uuid,
      parentUuid: this.#entries.at(-1)?.uuid ?? null,
      timestamp: new Date().toISOString(),
      sessionId: this.#options.sessionId,
    };
  }

  async #add(entry: TranscriptEntry): Promise<void> {
    this.#entries.push(entry);
    await this.#write(entry);
  }

  async #write(record: TranscriptRecord): Promise<void> {
    const line = toLine({ ...record, cwd: this.#options.cwd });
    await this.#writing.run('file', async () => {
      this.#unwritten.push(...line);
      const { size } = await this.#file.stat();
      try {
        for (const piece of encodeSegments(this.#unwritten)) await this.#file.appendFile(piece);
        this.#unwritten = [];
      } catch (error) {
        // A full disk may have taken half of a line.
        await truncate(this.#path, size);
        throw error;
      }
    });
  }
}

/** Part of a line: finished JSON, or a long text that is encoded while it is written. */
type LineSegment = string | { longText: string };

const maxPieceLength = 64 * 1024;

/** Serialises a record now, because it may change later, but refers to its long texts instead of copying them. */
function toLine(record: object): LineSegment[] {
  const longTexts: string[] = [];
  const mark = randomUUID();
  const json = JSON.stringify(record, (_key, value: unknown) => {
    if (typeof value !== 'string' || value.length <= maxPieceLength) return value;
    longTexts.push(value);
    return mark;
  });
  return `${json}\n`.split(`"${mark}"`).flatMap((segment, index) => {
    const longText = longTexts[index];
    return longText === undefined ? [segment] : [segment, { longText }];
  });
}

function* encodeSegments(segments: readonly LineSegment[]): Generator<string> {
  for (const segment of segments) {
    if (typeof segment === 'string') yield segment;
    else yield* jsonStringChunks(segment.longText, maxPieceLength);
  }
}
