const sampleBytes = 64 * 1024;

/** Decodes UTF-8, or else the encoding that fits the bytes best. `isCut` ignores half a character at the end. */
export async function decodeText(bytes: Uint8Array, { isCut = false } = {}): Promise<string> {
  const options = { stream: isCut };
  const utf8 = decodeStrictly('utf-8', bytes, options);
  if (utf8 !== undefined) return utf8;
  const start = Math.max(0, bytes.findIndex((byte) => byte > 0x7f) - 1024);
  const sample = bytes.subarray(start, start + sampleBytes);
  // A single wrong byte must not turn every accent of a text into two other characters.
  if (isMostlyUtf8(sample)) return new TextDecoder().decode(bytes, options);
  const { default: chardet } = await import('chardet');
  const guesses = chardet.analyse(sample);
  // Statistics say little about a short table. Chinese text shows in pairs of bytes from the common range.
  const isSure = (guesses[0]?.confidence ?? 0) >= 80;
  const names = [...(!isSure && looksChinese(sample) ? ['gb18030'] : []), ...guesses.map(nameOf)];
  for (const name of names) {
    const text = decodeStrictly(name, bytes, options);
    if (text !== undefined) return text;
  }
  return new TextDecoder('windows-1252').decode(bytes);
}

/** Returns undefined if the encoding is unknown here, or the bytes are invalid in it. */
function decodeStrictly(
  name: string,
  bytes: Uint8Array,
  options: { stream: boolean },
): string | undefined {
  try {
    return new TextDecoder(name, { fatal: true }).decode(bytes, options);
  } catch {
    return undefined;
  }
}

function isMostlyUtf8(sample: Uint8Array): boolean {
  const text = new TextDecoder().decode(sample);
  const damaged = text.match(/\uFFFD/g)?.length ?? 0;
  const intact = text.match(/[\u0080-\uFFFC]/g)?.length ?? 0;
  return intact >= 2 * damaged;
}

function nameOf({ name }: { name: string }): string {
  return name;
}

function looksChinese(sample: Uint8Array): boolean {
  const runs =
    Buffer.from(sample)
      .toString('latin1')
      .match(/[\x80-\xff]+/g) ?? [];
  return runs.every((run) => /^(?:[\xa1-\xa3\xb0-\xd7][\xa1-\xfe])+$/.test(run));
}
