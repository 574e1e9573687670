/** A message of the platform's long connection: a protocol buffer with these fields. */
export interface Frame {
  /** 0 for pings and pongs, 1 for events. */
  method: number;
  headers: Record<string, string>;
  payload: string;
}

const fields = { seqId: 1, logId: 2, service: 3, method: 4, headers: 5, payload: 8 };

export function encodeFrame({ method, headers, payload }: Frame): Buffer {
  const entries = Object.entries(headers).map(([key, value]) =>
    bytes(fields.headers, Buffer.concat([bytes(1, key), bytes(2, value)])),
  );
  return Buffer.concat([
    number(fields.seqId, 1),
    number(fields.logId, 1),
    number(fields.service, 1),
    number(fields.method, method),
    ...entries,
    bytes(fields.payload, payload),
  ]);
}

export function decodeFrame(data: Buffer): Frame {
  const frame: Frame = { method: 0, headers: {}, payload: '' };
  for (const { field, value } of readFields(data)) {
    if (field === fields.method) frame.method = Number(value);
    if (field === fields.payload) frame.payload = String(value);
    if (field === fields.headers && Buffer.isBuffer(value)) {
      const [key, text] = Array.from(readFields(value), (part) => String(part.value));
      frame.headers[key!] = text!;
    }
  }
  return frame;
}

function* readFields(data: Buffer): Generator<{ field: number; value: number | Buffer }> {
  let position = 0;
  const readNumber = (): number => {
    let result = 0;
    for (let factor = 1; ; factor *= 128) {
      const byte = data[position++]!;
      result += (byte & 127) * factor;
      if (byte < 128) return result;
    }
  };
  while (position < data.length) {
    const tag = readNumber();
    const field = tag >> 3;
    const size = readNumber();
    if ((tag & 7) === 0) yield { field, value: size };
    else {
      yield { field, value: data.subarray(position, position + size) };
      position += size;
    }
  }
}

function number(field: number, value: number): Buffer {
  return Buffer.concat([encodeNumber(field << 3), encodeNumber(value)]);
}

function bytes(field: number, value: string | Buffer): Buffer {
  const content = Buffer.from(value);
  return Buffer.concat([encodeNumber((field << 3) | 2), encodeNumber(content.length), content]);
}

function encodeNumber(value: number): Buffer {
  const result: number[] = [];
  let rest = value;
  for (; rest > 127; rest = Math.floor(rest / 128)) result.push((rest & 127) | 128);
  return Buffer.from([...result, rest]);
}
