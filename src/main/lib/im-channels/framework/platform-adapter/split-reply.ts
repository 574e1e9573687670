import { splitMarkdown } from './split-message-text.ts';

export type PartResult = { ok: true; id?: string } | { ok: false; error: string };

/** How a platform shows one message. Failures are results. */
interface PartOperations {
  post(text: string, index: number): Promise<PartResult>;
  /** `isEnd` says that the message grows no further. */
  update(id: string, text: string, isEnd: boolean): Promise<PartResult>;
  remove?(id: string): Promise<unknown>;
}

/** Shows one growing reply, in several messages if it is longer than the platform allows. */
export class SplitReply {
  readonly #limit: number;
  readonly #operations: PartOperations;
  readonly #parts: { id?: string; text?: string; isOpen?: boolean }[] = [];
  #last: Promise<PartResult> = Promise.resolve({ ok: true });

  constructor(limit: number, operations: PartOperations) {
    this.#limit = limit;
    this.#operations = operations;
  }

  get isStarted(): boolean {
    return this.#parts.some(({ id }) => id);
  }

  /**
   * Changes only the messages whose text differs. Calls take effect in their order. With `mustEnd`, the messages that
   * were shown before without it are updated once more, for platforms that have to know when a message is complete.
   */
  show(text: string, { mustEnd = false } = {}): Promise<PartResult> {
    const update = (): Promise<PartResult> => this.#show(text, mustEnd);
    this.#last = this.#last.then(update, update);
    return this.#last;
  }

  async #show(text: string, mustEnd: boolean): Promise<PartResult> {
    const pieces = splitMarkdown(text, this.#limit);
    for (const [index, piece] of pieces.entries()) {
      const part = (this.#parts[index] ??= {});
      if (part.text === piece && !(mustEnd && part.isOpen)) continue;
      const result = await (part.id
        ? this.#operations.update(part.id, piece, mustEnd)
        : this.#operations.post(piece, index));
      if (!result.ok) return result;
      part.id ??= result.id;
      part.text = piece;
      part.isOpen = !mustEnd;
    }
    for (const { id } of this.#parts.splice(pieces.length)) {
      if (id) await this.#operations.remove?.(id);
    }
    return { ok: true, id: this.#parts[0]?.id };
  }
}
