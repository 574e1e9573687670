import { isAbsoluteArtifactPath, resolveArtifactPath } from './artifact-paths.ts';

/** Describes a file or folder that a command moves or copies. */
export interface FileTransfer {
  operation: 'mv' | 'cp';
  /** Null if the command names no source. */
  sourcePath: string | null;
  destinationPath: string;
}

const maxCommandLength = 262_144;
/** Longer segments are skipped to bound the parsing time. */
const maxSegmentLength = 4096;
const maxMoves = 32;
const word = /(?:\\.|'[^']*'|"(?:\\.|[^"\\])*"|[^\s'"\\])+/g;
/** Only a shell can expand these characters. */
const needsShell = /[$`*?{}\n]/;

const commands: [RegExp, FileTransfer['operation'], typeof readOperands][] = [
  [/^git\s+mv\s+/i, 'mv', readOperands],
  [/^copy-item\s+/i, 'cp', readPowerShellOperands],
  [/^move-item\s+/i, 'mv', readPowerShellOperands],
  [/^(?:mv|move)\s+/i, 'mv', readOperands],
  [/^(?:cp|copy)\s+/i, 'cp', readOperands],
];

/** Parses a single move or copy command. Returns null for any other command. */
export function parseTransferSegment(segment: string): FileTransfer | null {
  const text = segment.trim();
  if (text.length > maxSegmentLength) return null;
  for (const [start, operation, read] of commands) {
    const [name] = start.exec(text) ?? [];
    if (name === undefined) continue;
    const { source: sourcePath = null, destination } = read(text.slice(name.length));
    return destination ? { operation, sourcePath, destinationPath: destination } : null;
  }
  return null;
}

/** Returns the first move or copy in a command line. */
export function parseBashFileTransferCommand(command: string, cwd?: string): FileTransfer | null {
  const [first = null] = readTransfers(command.split(/&&|;/), cwd);
  return first;
}

/** Returns the moves with literal paths in a command line. */
export function parseBashMoveCandidates(command: string, cwd: string): FileTransfer[] {
  const moves: FileTransfer[] = [];
  for (const transfer of readTransfers(splitCommands(command), cwd, needsShell)) {
    if (transfer.operation === 'mv' && transfer.sourcePath !== null) moves.push(transfer);
    if (moves.length === maxMoves) break;
  }
  return moves;
}

function* readTransfers(
  segments: readonly string[],
  cwd: string | undefined,
  refused?: RegExp,
): Generator<FileTransfer> {
  let directory = cwd?.trim() ? resolveArtifactPath(undefined, cwd) : undefined;
  for (const segment of segments) {
    const target = readChangeOfDirectory(segment);
    if (target !== undefined) directory = resolveArtifactPath(directory, target);
    const transfer = parseTransferSegment(segment);
    if (!transfer) continue;
    const { operation, sourcePath, destinationPath } = transfer;
    if (refused?.test(`${sourcePath}${destinationPath}`)) continue;
    yield {
      operation,
      sourcePath: sourcePath && resolveArtifactPath(directory, sourcePath),
      destinationPath: resolveArtifactPath(directory, destinationPath),
    };
  }
}

/** Returns the working directory after the `cd` commands in a command line. */
export function readFinalDirectory(command: string, cwd?: string): string | undefined {
  return splitCommands(command)
    .map(readChangeOfDirectory)
    .reduce(
      (directory, target) =>
        target === undefined ? directory : resolveArtifactPath(directory, target),
      cwd?.trim() ? resolveArtifactPath(undefined, cwd) : undefined,
    );
}

function readChangeOfDirectory(segment: string): string | undefined {
  const [, rest] = /^\s*cd\s+(.+)$/s.exec(segment) ?? [];
  const [target] = rest === undefined ? [] : readWords(rest);
  return target;
}

/**
 * Splits a command line into commands, keeping quotes. Returns none if it is too long or has an unclosed quote.
 */
function splitCommands(command: string): string[] {
  if (command.length > maxCommandLength) return [];
  const segments: string[] = [];
  let segment = '';
  let quote = '';
  for (let index = 0; index < command.length; index++) {
    const character = command[index]!;
    if (character === '\\' && quote !== "'") {
      if (index === command.length - 1) return [];
      segment += character + command[++index]!;
    } else if (quote === '' && ';\n&|'.includes(character)) {
      segments.push(segment);
      segment = '';
    } else {
      if (character === quote) quote = '';
      else if (quote === '' && (character === '"' || character === "'")) quote = character;
      segment += character;
    }
  }
  return quote === '' ? [...segments, segment] : [];
}

interface Operands {
  source?: string;
  destination?: string;
}

function readOperands(text: string): Operands {
  const names = readWords(text).filter((name) => !name.startsWith('-'));
  return names.length < 2 ? {} : { source: names[0], destination: names.at(-1) };
}

/** Reads PowerShell operands, which may be named and in any order. */
function readPowerShellOperands(text: string): Operands {
  const named = new Map<string, string>();
  const plain: string[] = [];
  const words = readWords(text);
  for (let index = 0; index < words.length; index++) {
    const [, name] = /^-(?:literal)?(path|destination)$/i.exec(words[index]!) ?? [];
    if (name) named.set(name.toLowerCase(), words[++index] ?? '');
    else if (!words[index]!.startsWith('-')) plain.push(words[index]!);
  }
  return {
    source: named.get('path') ?? plain.shift(),
    destination: named.get('destination') ?? plain.shift(),
  };
}

/** Splits a command into unquoted words. Backslashes in Windows paths are not escapes. */
function readWords(text: string): string[] {
  return (text.match(word) ?? []).map((raw) => {
    const plain = raw.replaceAll(
      /'([^']*)'|"((?:\\.|[^"\\])*)"?/g,
      (_quoted, one, two) => one ?? two,
    );
    const isWindows = isAbsoluteArtifactPath(plain) && !plain.startsWith('/');
    return isWindows ? plain : plain.replaceAll(/\\(.)/g, '$1');
  });
}
