import path from 'node:path';
import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { commandDirectory } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { tokenize } from '#main/lib/host-tools/sandbox/host-shell/command-paths.ts';
import { parseKpwLiteralCommand } from './literal-command.ts';

export interface KpwCommandSequence {
  /** The arguments of each command, without the command itself. */
  commands: string[][];
  /** One fewer than the commands. */
  operators: string[];
  /** True for a single command that reads an empty input. */
  finiteStdin?: true;
}

/** Matches what a shell takes as one piece, so that nothing inside is mistaken for an operator. */
const quotedPiece = String.raw`\\[^]|'[^']*(?:'|$)|"(?:\\[^]|[^"\\])*(?:"|$)`;
/** The same for text in which a backslash means nothing within quotes. */
const plainQuotedPiece = String.raw`\\[^]|'[^']*(?:'|$)|"[^"]*(?:"|$)`;
const redirectTarget = String.raw`(?:"[^"]*"|'[^']*'|[^\s|;&()]+)`;

/**
 * Reads a line that consists of `kpw` commands only, such as `kpw doc list && kpw todo list`. Returns undefined for every
 * other line, because a shell would do more than the commands that are run here.
 */
export function parseHostSafeKpwCommandSequence(text: string): KpwCommandSequence | undefined {
  const fed = parseCommandWithEmptyInput(text);
  if (fed) return { commands: [fed], operators: [], finiteStdin: true };
  const { segments, operators } = splitSequence(text);
  const commands: string[][] = [];
  const all: string[] = [];
  for (const [index, segment] of segments.entries()) {
    const parsed = parseSegment(segment);
    if (!parsed) return undefined;
    if (index > 0) all.push(operators[index - 1]!);
    commands.push(...parsed.commands);
    all.push(...parsed.operators);
  }
  return all.length === commands.length - 1 ? { commands, operators: all } : undefined;
}

/** Returns the first part of a line that is no plain `kpw` command, to say why the line is refused. */
export function findForeignSegment(text: string): string | undefined {
  const segment = splitShellCommandSegments(text).find((each) => !parseSegment(each));
  const nested = segment && extractNestedShellCommand(segment);
  return (nested && findForeignSegment(nested)) || segment;
}

/** Returns the line without what only a shell would care about, to show it. */
export function toDisplayCommand(text: string): string {
  return stripPipeSuffix(stripStderrRedirects(text).cleaned).cleaned;
}

/** Removes redirections of the standard error. White space is joined, also within quotes. */
export function stripStderrRedirects(text: string): { cleaned: string; stripped: string[] } {
  const stripped: string[] = [];
  const redirects = [
    String.raw`2\s*>\s*&\s*1`,
    String.raw`2\s*>>?\s*${redirectTarget}`,
    String.raw`&\s*>>?\s*${redirectTarget}`,
  ];
  const pieces = new RegExp(`${plainQuotedPiece}|(${redirects.join('|')})|[^]`, 'g');
  const rest = text.replace(pieces, (piece, redirect?: string) => {
    if (redirect === undefined) return piece;
    stripped.push(redirect);
    return '';
  });
  return { cleaned: rest.replaceAll(/\s+/g, ' ').trim(), stripped };
}

/** Splits a text at its first pipe. */
export function stripPipeSuffix(text: string): { cleaned: string; stripped: string } {
  const pieces = new RegExp(String.raw`${plainQuotedPiece}|\|\||(\|)|[^]`, 'g');
  const pipe = Array.from(text.matchAll(pieces)).find(([, found]) => found !== undefined);
  if (!pipe) return { cleaned: text, stripped: '' };
  return { cleaned: text.slice(0, pipe.index).trimEnd(), stripped: text.slice(pipe.index) };
}

/** Returns the simple commands of a text. */
export function splitShellCommandSegments(text: string): string[] {
  return splitAt(text, String.raw`&&|\|\|?|[;\n]|(?<!>)&(?![&>])`).segments;
}

function splitSequence(text: string): { segments: string[]; operators: string[] } {
  return splitAt(text, String.raw`&&|\|\||[;\n]`);
}

function splitAt(text: string, separators: string): { segments: string[]; operators: string[] } {
  const segments = [''];
  const operators: string[] = [];
  for (const [piece, operator] of text.matchAll(
    new RegExp(`${quotedPiece}|(${separators})|[^]`, 'g'),
  )) {
    if (operator === undefined) {
      segments[segments.length - 1] += piece;
    } else if (segments.at(-1)?.trim()) {
      segments.push('');
      operators.push(operator);
    }
  }
  const filled = segments.map((segment) => segment.trim()).filter(Boolean);
  return { segments: filled, operators: operators.slice(0, Math.max(filled.length - 1, 0)) };
}

/** Returns whether the text is one command without substitutions, redirections and open quotes. */
export function hasSingleShellCommandSyntax(text: string): boolean {
  const substitution = String.raw`(?!${'`'}|\$\()`;
  const piece = [
    String.raw`\\[^]?`,
    `'[^']*'`,
    String.raw`"(?:\\[^]|${substitution}[^"\\])*"`,
    String.raw`${substitution}[^\\'";\n\r|&<>()\0]`,
  ];
  const trimmed = text.trim();
  return trimmed !== '' && new RegExp(`^(?:${piece.join('|')})+$`).test(trimmed);
}

function parseCommandWithEmptyInput(text: string): string[] | undefined {
  const [, command] = /^([^]*)(?<!\s)\s*<\s*\/dev\/null\s*$/.exec(text) ?? [];
  return command !== undefined && hasSingleShellCommandSyntax(command)
    ? parseKpwCommand(command)
    : undefined;
}

function parseSegment(text: string): KpwCommandSequence | undefined {
  const inner = extractKpwOnlyWrapperCommand(text);
  if (inner !== undefined) return parseHostSafeKpwCommandSequence(inner);
  const command = parseKpwCommand(text);
  return command && { commands: [command], operators: [] };
}

function parseKpwCommand(text: string): string[] | undefined {
  const words = parseKpwLiteralCommand(text);
  if (!words) return undefined;
  const start = words[0] === 'env' ? findEnvCommandIndex(words, 1) : 0;
  // The variables and options of "env" would have to be applied too.
  if (start > 1 || !isAllowedKpwDispatcher(words[start] ?? '')) return undefined;
  return words.slice(start + 1);
}

/** Returns the position of the command that `env` runs, or -1. */
export function findEnvCommandIndex(words: readonly string[], start: number): number {
  const optionsWithValue = ['-u', '--unset', '-C', '--chdir', '-a', '--argv0'];
  for (let index = start; index < words.length; index++) {
    const word = words[index]!;
    if (word === '--') return index + 1 < words.length ? index + 1 : -1;
    if (optionsWithValue.includes(word)) index += 1;
    else if (!word.startsWith('-') && !/^[A-Za-z_]\w*=/.test(word)) return index;
  }
  return -1;
}

const dispatcherNames = ['kpw', 'kpw.exe', 'kpw.cmd'];

/** Returns whether the word calls the application's own `kpw`, by its name or by its path. */
export function isAllowedKpwDispatcher(word: string): boolean {
  const homeName = path.basename(getDevizovevDir());
  const directories = [
    '',
    `${getDevizovevPath(...commandDirectory)}/`,
    `${getDevizovevPath('bin')}/`,
    `~/${homeName}/bin/`,
  ];
  const allowed = [
    ...directories.flatMap((directory) => dispatcherNames.map((name) => directory + name)),
    `/root/${homeName}/bin/linux/kpw`,
    `/root/${homeName}/bin/linux/kpw.exe`,
  ];
  return allowed.map(normalizePath).includes(normalizePath(word));
}

function normalizePath(file: string): string {
  return file.replaceAll('\\', '/').toLowerCase();
}

const posixShell = /^(?:sh|bash|zsh|ksh|dash)(?:\.exe)?$/;
const powerShell = /^(?:powershell|pwsh)(?:\.exe)?$/;

/** Returns the line that a shell is started for, if that is all it is started for. */
export function extractKpwOnlyWrapperCommand(text: string): string | undefined {
  const [first = '', ...words] = tokenize(text) ?? [];
  const program = first.toLowerCase();
  const command = words.at(-1);
  if (posixShell.test(program)) {
    const isCommand = words.length === 2 && ['-c', '-lc', '--command'].includes(words[0]!);
    return isCommand ? command : undefined;
  }
  if (!powerShell.test(program)) return undefined;
  const options = words.slice(0, -1).map((word) => word.toLowerCase());
  const flag = options.pop() ?? '';
  const isPlain = options.every((each) =>
    ['-noprofile', '-noninteractive', '-nologo'].includes(each),
  );
  return isPlain && ['-command', '-c'].includes(flag) ? command : undefined;
}

/** Returns the line that a shell is started for, whatever else its arguments say. */
export function extractNestedShellCommand(text: string): string | undefined {
  const [first = '', ...words] = tokenize(text) ?? [];
  const program = path.win32.basename(first).toLowerCase();
  const after = (...flags: string[]): string[] | undefined => {
    const index = words.findIndex((word) => flags.includes(word.toLowerCase()));
    return index === -1 ? undefined : words.slice(index + 1);
  };
  if (posixShell.test(program)) {
    const rest = after('-c', '-lc', '--command');
    return rest && (rest[0] ?? '');
  }
  if (/^cmd(?:\.exe)?$/.test(program)) return after('/c', '/k')?.join(' ');
  // PowerShell joins the rest of its words too.
  return powerShell.test(program) ? after('-command', '-c')?.join(' ') : undefined;
}
