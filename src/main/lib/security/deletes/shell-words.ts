export type ShellDialect = 'cmd' | 'powershell' | 'posix';

export interface ShellWord {
  /** The word after quote removal. */
  value: string;
  raw: string;
  /** Present if the value is known only at run time. The phrase completes a message. */
  dynamicReason?: string;
}

const wordPatterns = {
  posix: /\d*[<>]+|(?:[^\s'"\\<>)]|\\[^]|'[^']*'?|"(?:[^"\\]|\\[^])*"?)+/g,
  windows: /\d*[<>]+|(?:[^\s"<>]|"[^"]*"?)+/g,
};

function split(text: string, quotes: string, escape?: string): string[] {
  const pieces = [''];
  let quote: string | undefined;
  for (let index = 0; index < text.length; index++) {
    let character = text[index]!;
    if (character === escape) character += text[++index] ?? '';
    else if (quote) quote = character === quote ? undefined : quote;
    else if (quotes.includes(character)) quote = character;
    else if (';\n|&'.includes(character)) {
      pieces.push('');
      continue;
    }
    pieces[pieces.length - 1] += character;
  }
  return pieces.map((piece) => piece.trim()).filter(Boolean);
}

/** Splits at the separators outside single and double quotes. There is no escape character. */
export function splitCompoundCommands(text: string): string[] {
  return split(text, `'"`);
}

export function splitShellCommands(text: string, dialect: ShellDialect): string[] {
  if (dialect === 'powershell') return split(text, `'"`, '`');
  return split(text, '"', dialect === 'cmd' ? '^' : undefined);
}

export function splitShellWords(command: string, dialect: ShellDialect = 'posix'): ShellWord[] {
  const words = command.match(wordPatterns[dialect === 'posix' ? 'posix' : 'windows']) ?? [];
  return words.map((raw) => (dialect === 'posix' ? readPosixWord(raw) : readWindowsWord(raw)));
}

function readPosixWord(raw: string): ShellWord {
  const quoted = /\\([^])|'([^']*)'?|"((?:[^"\\]|\\[^])*)"?/g;
  const value = raw.replaceAll(
    quoted,
    (_all, escaped?: string, single?: string, double?: string) =>
      escaped ?? single ?? double!.replaceAll(/\\([$`"\\])/g, '$1'),
  );
  const expandable = raw.replaceAll(
    quoted,
    (_all, _escaped, _single, double?: string) => double ?? '',
  );
  if (/[$`]/.test(expandable)) return { raw, value, dynamicReason: '包含变量或命令替换' };
  return /[*?[{]/.test(raw.replaceAll(quoted, ''))
    ? { raw, value, dynamicReason: '包含通配符' }
    : { raw, value };
}

function readWindowsWord(raw: string): ShellWord {
  const value = raw.replaceAll('"', '');
  return /%[^%]+%|![^!]+!|\$/.test(raw)
    ? { raw, value, dynamicReason: '包含变量' }
    : { raw, value };
}

export function isRedirection({ raw }: ShellWord): boolean {
  return /^\d*[<>]/.test(raw);
}

export function isAssignment(word: string): boolean {
  return /^[A-Za-z_]\w*=/.test(word);
}

export function basenameOf(word: string): string {
  return word.split(/[/\\]/).at(-1)!;
}

export function normalizeExecutableName(word: string): string {
  return basenameOf(word)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat|com)$/, '');
}
