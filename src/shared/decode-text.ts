const sampleBytes = 64 * 1024;
/** The characters 80 to 9F of Windows-1252, which Node 20 decodes as control characters. */
const windowsCharacters = '€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008DŽ\u008F\u0090‘’“”•–—˜™š›œ\u009DžŸ';

/** Returns whether the bytes are no text. Text holds zeros only in UTF-16, which begins with a mark. */
export function isBinary(bytes: Uint8Array): boolean {
  const isWide =
    (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  return !isWide && bytes.includes(0);
}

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
  return decodeStrictly('windows-1252', bytes, options)!;
}

/** Returns undefined if the encoding is unknown here, or the bytes are invalid in it. */
function decodeStrictly(
  name: string,
  bytes: Uint8Array,
  options: { stream: boolean },
): string | undefined {
  try {
    const decoder = new TextDecoder(name, { fatal: true });
    const text = decoder.decode(bytes, options);
    if (decoder.encoding !== 'windows-1252') return text;
    return text.replace(
      /[\x80-\x9F]/g,
      (control) => windowsCharacters[control.charCodeAt(0) - 0x80]!,
    );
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
