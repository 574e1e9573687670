import type { StreamChunk } from '#shared/chat-session/window-events.ts';
import {
  MessagePartProjectionAccumulator,
  type MessagePartsSnapshot,
} from '#shared/messages/message-accumulator.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import { AnswerRows } from '../rows/build-rows.ts';
import type { Row } from '../rows/row.ts';
import type { ShownMessage } from './shown-message.ts';

interface Start {
  turnId: string;
  message: ShownMessage;
  /** The sequence number of the last chunk that the message includes. */
  sequence: number;
  snapshot?: MessagePartsSnapshot;
}

/** Accumulates the assistant's message while it streams. */
export class RunningAnswer {
  readonly turnId: string;
  readonly #message: ShownMessage;
  readonly #rows = new AnswerRows();
  #accumulator: MessagePartProjectionAccumulator;
  #sequence: number;

  constructor({ turnId, message, sequence, snapshot }: Start) {
    this.turnId = turnId;
    this.#message = message;
    this.#sequence = sequence;
    this.#accumulator = new MessagePartProjectionAccumulator(snapshot);
  }

  get id(): string {
    return this.#message.id;
  }

  /** Milliseconds since the epoch. */
  get startedAt(): number {
    return this.#message.createdAt.getTime();
  }

  get sequence(): number {
    return this.#sequence;
  }

  /** Applies a chunk. Returns "known" for a duplicate and "gap" if earlier chunks are missing. */
  write({ sequence, chunk }: StreamChunk): 'written' | 'known' | 'gap' {
    if (sequence <= this.#sequence) return 'known';
    if (sequence > this.#sequence + 1) return 'gap';
    this.#sequence = sequence;
    if (chunk.type === 'message-parts-snapshot') {
      this.#accumulator = new MessagePartProjectionAccumulator(chunk);
    } else {
      this.#accumulator.apply(chunk);
    }
    return 'written';
  }

  readRows(): readonly Row[] {
    return this.#rows.build(this.read());
  }

  /** Returns the message in its current state. */
  read(metadata?: MessageMetadata): ShownMessage {
    return {
      ...this.#message,
      parts: this.#accumulator.getProjectedPartsSnapshot(),
      metadata: { ...this.#accumulator.getMetadata(), ...metadata },
    };
  }
}
