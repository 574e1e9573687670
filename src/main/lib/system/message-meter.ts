import { CodedError } from '#shared/errors.ts';

/** No server sends as much that is of use in memory. */
export const maxMessageBytes = 64 * 1024 * 1024;
/** Parsing more takes over half a second, in which the application stands still. */
const maxValues = 1_000_000;

const [quote, backslash, comma, list, record, lineFeed, carriageReturn] = Buffer.from('"\\,[{\n\r');

/** Measures JSON before anybody parses it. Empty objects take a hundred times as long as a text of the same length. */
export class MessageMeter {
  readonly #maxBytes: number;
  #bytes = 0;
  #values = 0;
  #isText = false;
  #isEscaped = false;

  constructor(maxBytes = maxMessageBytes) {
    this.#maxBytes = maxBytes;
  }

  /** Reads the next part. Throws `BODY_TOO_LARGE` once the message has too many bytes or values. */
  add(part: Uint8Array): void {
    this.#bytes += part.length;
    let [values, isText, isEscaped] = [this.#values, this.#isText, this.#isEscaped];
    for (let at = 0; at < part.length && values <= maxValues; at += 1) {
      const byte = part[at];
      if (isEscaped) isEscaped = false;
      else if (byte === quote) isText = !isText;
      // A text ends with its line, so that a quote before the JSON cannot hide it.
      else if (isText && (byte === lineFeed || byte === carriageReturn)) isText = false;
      else if (isText) isEscaped = byte === backslash;
      else if (byte === comma || byte === list || byte === record) values += 1;
    }
    if (this.#bytes > this.#maxBytes || values > maxValues) throw new CodedError('BODY_TOO_LARGE');
    [this.#values, this.#isText, this.#isEscaped] = [values, isText, isEscaped];
  }
}
