import type { ShellWord as PosixWord } from '#main/lib/permissions/shell-commands/shell-command.ts';

export type ShellDialect = 'cmd' | 'powershell' | 'posix';

export interface ShellWord {
  /** The word after quote removal. */
  value: string;
  raw: string;
  /** Present if the value is known only at run time. The phrase completes a message. */
  dynamicReason?: string;
}

const dynamicReasons = { expansion: '包含变量或命令替换', pattern: '包含通配符', home: undefined };

/** Returns a word of a POSIX command as the parsers of deletions know it. */
export function fromPosixWord({ raw, value, dynamic }: PosixWord): ShellWord {
  return { raw, value, dynamicReason: dynamic && dynamicReasons[dynamic] };
}

/** Splits a command of cmd or PowerShell at the separators outside quotes. */
export function splitShellCommands(text: string, dialect: 'cmd' | 'powershell'): string[] {
  const [quotes, escape] = dialect === 'powershell' ? [`'"`, '`'] : ['"', '^'];
  const pieces: string[] = [];
  let start = 0;
  let quote: string | undefined;
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    if (character === escape) index++;
    else if (quote) quote = character === quote ? undefined : quote;
    else if (quotes.includes(character)) quote = character;
    else if (';\n|&'.includes(character)) {
      pieces.push(text.slice(start, index));
      start = index + 1;
    }
  }
  return [...pieces, text.slice(start)].map((piece) => piece.trim()).filter(Boolean);
}

/** Returns the words of a command of cmd or PowerShell. */
export function splitShellWords(command: string): ShellWord[] {
  return Array.from(command.matchAll(/\d*[<>]+|(?:[^\s"<>]|"[^"]*"?)+/g), ([raw]) => {
    const value = raw.replaceAll('"', '');
    return /%[^%]+%|![^!]+!|\$/.test(raw)
      ? { raw, value, dynamicReason: '包含变量' }
      : { raw, value };
  });
}

export function isRedirection({ raw }: ShellWord): boolean {
  return /^\d*[<>]/.test(raw);
}

export function isAssignment(word: string): boolean {
  return /^[A-Za-z_]\w*=/.test(word);
}
