interface OfferedUnit {
  readonly bytes: Uint8Array;
  offset: number;
  readonly samples: number;
}

interface UploadChunk {
  readonly bytes: Uint8Array;
  readonly samples: number;
  /** How many of the offered units are used up. */
  readonly units: number;
}

/** Holds recorded audio until it can be sent. */
export class AsrUploadBuffer {
  readonly #units: OfferedUnit[] = [];
  #size = 0;

  get isEmpty(): boolean {
    return this.#size === 0;
  }

  push(bytes: Uint8Array, samples: number): void {
    this.#units.push({ bytes, offset: 0, samples });
    this.#size += bytes.length;
  }

  /**
   * Returns the first unit. With `pack`, returns exactly `maxBytes` of 16-bit samples instead, and fewer only if the take
   * is the final one.
   */
  take(maxBytes: number, isFinal: boolean, pack: boolean): UploadChunk | undefined {
    const [first] = this.#units;
    if (!first || (pack && this.#size < maxBytes && !isFinal)) return undefined;
    if (!pack) {
      this.#units.shift();
      this.#size -= first.bytes.length;
      return { bytes: first.bytes, samples: first.samples, units: 1 };
    }
    const bytes = new Uint8Array(Math.min(maxBytes, this.#size));
    let length = 0;
    let units = 0;
    while (length < bytes.length) {
      const unit = this.#units[0]!;
      const part = unit.bytes.subarray(unit.offset, unit.offset + bytes.length - length);
      bytes.set(part, length);
      length += part.length;
      unit.offset += part.length;
      if (unit.offset < unit.bytes.length) break;
      this.#units.shift();
      units += 1;
    }
    this.#size -= bytes.length;
    return { bytes, samples: bytes.length / 2, units };
  }

  clear(): void {
    this.#units.length = 0;
    this.#size = 0;
  }
}
