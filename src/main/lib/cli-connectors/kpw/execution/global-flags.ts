/** What a global flag of the tool means for the words around it. */
export interface GlobalFlagControl {
  /** True if the next word is the flag's value. */
  takesValue: boolean;
  /** Set for a flag with which the command does nothing but explain itself. */
  preview?: { name: string; enabled: boolean };
}

export const valueFlags: ReadonlySet<string> = new Set([
  '--format',
  '-f',
  '--fields',
  '--jq',
  '--output',
  '-o',
  '--timeout',
]);
export const booleanFlags: ReadonlySet<string> = new Set([
  '--debug',
  '--dry-run',
  '--mock',
  '--verbose',
  '-v',
  '--yes',
  '-y',
]);
const previewFlags = new Map([
  ['--help', '--help'],
  ['-h', '--help'],
  ['--dry-run', '--dry-run'],
]);
const trueLiterals = ['1', 't', 'T', 'true', 'True', 'TRUE'];
const falseLiterals = ['0', 'f', 'F', 'false', 'False', 'FALSE'];

/** Reads a word as a global flag. Returns undefined for any other word. */
export function resolveKpwManagedGlobalFlagControl(
  word: string,
  nextWord: string | undefined,
): GlobalFlagControl | undefined {
  const { name, value } = splitFlag(word);
  if (valueFlags.has(name)) return { takesValue: value === undefined };
  const preview = previewFlags.get(name);
  if (!preview && !booleanFlags.has(name)) return readCluster(word);
  const literal = readBoolean(value ?? nextWord);
  const takesValue = value === undefined && literal !== undefined;
  if (!preview) return { takesValue };
  return { takesValue, preview: { name: preview, enabled: literal ?? value === undefined } };
}

/** Splits "--name=value" at its first equals sign. */
export function splitFlag(word: string): { name: string; value: string | undefined } {
  const end = word.indexOf('=');
  return end === -1
    ? { name: word, value: undefined }
    : { name: word.slice(0, end), value: word.slice(end + 1) };
}

/** Reads several short flags in one word, such as "-vyf". */
function readCluster(word: string): GlobalFlagControl | undefined {
  if (!/^-[^-]./.test(word)) return undefined;
  const { name, value } = splitFlag(word);
  let preview: GlobalFlagControl['preview'];
  for (let index = 1; index < name.length; index++) {
    const letter = name[index]!;
    const isLast = index === name.length - 1;
    if (letter === 'f' || letter === 'o') {
      return { takesValue: isLast && value === undefined, preview };
    }
    if (!'vyh'.includes(letter)) return undefined;
    if (letter === 'h') {
      const enabled = !isLast || value === undefined || trueLiterals.includes(value);
      preview = { name: '--help', enabled };
    }
  }
  return { takesValue: false, preview };
}

function readBoolean(text: string | undefined): boolean | undefined {
  if (text === undefined) return undefined;
  if (trueLiterals.includes(text)) return true;
  return falseLiterals.includes(text) ? false : undefined;
}
