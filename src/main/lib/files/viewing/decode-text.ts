import { isUtf8 } from 'node:buffer';

const sampleBytes = 64 * 1024;

/** Decodes UTF-8, or else the encoding that fits the bytes best. */
export async function decodeText(bytes: Uint8Array): Promise<string> {
  if (isUtf8(bytes)) return new TextDecoder().decode(bytes);
  const { default: chardet } = await import('chardet');
  const start = Math.max(0, bytes.findIndex((byte) => byte > 0x7f) - 1024);
  const sample = bytes.subarray(start, start + sampleBytes);
  const guesses = chardet.analyse(sample);
  // Statistics say little about a short table. Chinese text shows in pairs of bytes from the common range.
  const isSure = (guesses[0]?.confidence ?? 0) >= 80;
  const names = [...(!isSure && looksChinese(sample) ? ['gb18030'] : []), ...guesses.map(nameOf)];
  for (const name of names) {
    try {
      return new TextDecoder(name, { fatal: true }).decode(bytes, { stream: true });
    } catch {
      // The encoding is unknown here, or the bytes are invalid in it.
    }
  }
  return new TextDecoder('windows-1252').decode(bytes, { stream: true });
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
