export interface Codec {
  /** Returns a string, or bytes if the value contains binary data. */
  encode(value: unknown): string | Uint8Array<ArrayBuffer>;
  /** Decodes a frame. Throws for anything that `encode` cannot produce. */
  decode(frame: string | Uint8Array): unknown;
}

/**
 * Creates a JSON codec that preserves the types that JSON loses. This function is serialised for pages, so it
 * may reference nothing outside itself.
 */
export function createCodec(): Codec {
  const tag = '$shell';

  type Tagged = { [tag]: string; value?: unknown };

  function pack(value: unknown, bytes: Uint8Array[]): unknown {
    switch (typeof value) {
      case 'undefined':
        return { [tag]: 'undefined' };
      case 'bigint':
        return { [tag]: 'bigint', value: String(value) };
      case 'number':
        return Number.isFinite(value) ? value : { [tag]: 'number', value: String(value) };
      case 'function':
      case 'symbol':
        throw new TypeError(`A ${typeof value} cannot be sent`);
      case 'object':
        return value === null ? null : packObject(value, bytes);
      case 'string':
      case 'boolean':
        return value;
    }
  }

  function packObject(value: object, bytes: Uint8Array[]): unknown {
    if (value instanceof Date) return { [tag]: 'date', value: value.getTime() };
    if (value instanceof Map) {
      return { [tag]: 'map', value: Array.from(value, (entry) => pack(entry, bytes)) };
    }
    if (value instanceof Set) {
      return { [tag]: 'set', value: Array.from(value, (item) => pack(item, bytes)) };
    }
    if (value instanceof ArrayBuffer) return packObject(new Uint8Array(value), bytes);
    if (ArrayBuffer.isView(value)) {
      const at = bytes.reduce((total, part) => total + part.length, 0);
      bytes.push(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
      return { [tag]: 'bytes', value: [at, value.byteLength] };
    }
    if ('toJSON' in value && typeof value.toJSON === 'function') return pack(value.toJSON(), bytes);
    if (tag in value) return { [tag]: 'record', value: pack(Object.entries(value), bytes) };
    return packFields(value as Record<string, unknown>, bytes);
  }

  /** Packs an object's fields, copying it only if one of them needs special encoding. */
  function packFields(value: Record<string, unknown>, bytes: Uint8Array[]): unknown {
    let packed = value;
    for (const key of Object.keys(value)) {
      const item = pack(value[key], bytes);
      if (item === value[key]) continue;
      if (packed === value) packed = Array.isArray(value) ? ([...value] as never) : { ...value };
      packed[key] = item;
    }
    return packed;
  }

  function unpack(value: unknown, bytes: Uint8Array): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (tag in value) return unpackTagged(value as Tagged, bytes);
    for (const [key, item] of Object.entries(value)) {
      if (typeof item === 'object') (value as Record<string, unknown>)[key] = unpack(item, bytes);
    }
    return value;
  }

  function unpackTagged({ [tag]: kind, value }: Tagged, bytes: Uint8Array): unknown {
    switch (kind) {
      case 'undefined':
        return undefined;
      case 'bigint':
        return BigInt(value as string);
      case 'number':
        return Number(value);
      case 'date':
        return new Date(value as number);
      case 'map':
        return new Map(unpack(value, bytes) as [unknown, unknown][]);
      case 'set':
        return new Set(unpack(value, bytes) as unknown[]);
      case 'record':
        return Object.fromEntries(unpack(value, bytes) as [string, unknown][]);
      case 'bytes': {
        const [at, length] = value as [number, number];
        return bytes.subarray(at, at + length);
      }
      default:
        throw new TypeError(`Unknown kind of value: ${kind}`);
    }
  }

  return {
    encode(value) {
      const parts: Uint8Array[] = [];
      const text = JSON.stringify(pack(value, parts));
      if (parts.length === 0) return text;
      const head = new TextEncoder().encode(text);
      const size = parts.reduce((total, part) => total + part.length, 4 + head.length);
      const frame = new Uint8Array(size);
      new DataView(frame.buffer).setUint32(0, head.length);
      frame.set(head, 4);
      let at = 4 + head.length;
      for (const part of parts) {
        frame.set(part, at);
        at += part.length;
      }
      return frame;
    },

    decode(frame) {
      let text: string;
      let bytes: Uint8Array = new Uint8Array();
      if (typeof frame === 'string') {
        text = frame;
      } else {
        const end = 4 + new DataView(frame.buffer, frame.byteOffset, frame.length).getUint32(0);
        text = new TextDecoder().decode(frame.subarray(4, end));
        bytes = new Uint8Array(frame.buffer, frame.byteOffset + end, frame.length - end);
      }
      const value: unknown = JSON.parse(text);
      // Most messages contain no tagged value, and walking them costs as much as parsing.
      return text.includes(tag) ? unpack(value, bytes) : value;
    },
  };
}
