import { isUtf8 } from 'node:buffer';
import { StringDecoder } from 'node:string_decoder';

/** In these languages, the console of Windows uses one encoding for all programs that do not write UTF-8. */
const consoleEncodings: [locale: RegExp, encoding: string][] = [
  [/^zh\b.*-(?:Hant|TW|HK|MO)\b/, 'big5'],
  [/^zh\b/, 'gb18030'],
  [/^ja\b/, 'shift_jis'],
  [/^ko\b/, 'euc-kr'],
];
const maxLineBytes = 64 * 1024;

type OutputDecoder = Pick<StringDecoder, 'write' | 'end'>;

export function createOutputDecoder(
  platform = process.platform,
  systemLocale?: string,
): OutputDecoder {
  if (platform !== 'win32') return new StringDecoder('utf8');
  const locale = systemLocale ?? Intl.DateTimeFormat().resolvedOptions().locale;
  const [, encoding] = consoleEncodings.find(([pattern]) => pattern.test(locale)) ?? [];
  return encoding === undefined ? new StringDecoder('utf8') : new ConsoleDecoder(encoding);
}

/** Decodes each line on its own, because the programs of one command may use different encodings. */
class ConsoleDecoder implements OutputDecoder {
  readonly #encoding: string;
  #rest: Buffer = Buffer.alloc(0);

  constructor(encoding: string) {
    this.#encoding = encoding;
  }

  write(chunk: Buffer): string {
    const bytes = Buffer.concat([this.#rest, chunk]);
    const end = findUtf8End(bytes) ?? findLineEnd(bytes);
    this.#rest = bytes.subarray(end);
    return this.#decode(bytes.subarray(0, end));
  }

  end(): string {
    const rest = this.#rest;
    this.#rest = Buffer.alloc(0);
    return this.#decode(rest);
  }

  #decode(bytes: Buffer): string {
    if (isUtf8(bytes)) return bytes.toString();
    const lines = bytes.toString('latin1').split(/(?<=\n)/);
    return lines.map((line) => this.#decodeLine(Buffer.from(line, 'latin1'))).join('');
  }

  #decodeLine(line: Buffer): string {
    return isUtf8(line) ? line.toString() : new TextDecoder(this.#encoding).decode(line);
  }
}

/** Returns where the complete characters end, or undefined if the bytes are not UTF-8. */
function findUtf8End(bytes: Buffer): number | undefined {
  return [0, 1, 2, 3]
    .map((cut) => Math.max(0, bytes.length - cut))
    .find((end) => isUtf8(bytes.subarray(0, end)));
}

function findLineEnd(bytes: Buffer): number {
  const end = bytes.lastIndexOf('\n') + 1;
  return end === 0 && bytes.length > maxLineBytes ? bytes.length : end;
}
