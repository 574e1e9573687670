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
  /** Of the last chunk that is in it. */
  sequence: number;
  snapshot?: MessagePartsSnapshot;
}

/** The assistant's message while it is being written. */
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

  get sequence(): number {
    return this.#sequence;
  }

  /** "gap": chunks before this one are missing. */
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

  /** The message as it is now. */
  read(metadata?: MessageMetadata): ShownMessage {
    return {
      ...this.#message,
      parts: this.#accumulator.getProjectedPartsSnapshot(),
      metadata: { ...this.#accumulator.getMetadata(), ...metadata },
    };
  }
}
