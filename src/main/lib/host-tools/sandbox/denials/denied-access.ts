import { statSync } from 'node:fs';
import { posix } from 'node:path';
import { parsePlainCommand } from '#main/lib/permissions/shell-commands/plain-command.ts';

/** "process" means that the failure cannot be tied to a file operation. */
export type InferredOperation = 'read' | 'write' | 'delete' | 'rename' | 'process';

/** The system's messages for a refused access. */
const SEATBELT_DENIAL_MARKERS = [
  'Operation not permitted',
  'Permission denied',
  'Read-only file system',
];

const programsByOperation = [
  ['delete', ['rm', 'rmdir']],
  ['rename', ['mv']],
  ['read', ['cat', 'head', 'tail', 'less', 'sed', 'grep']],
  ['write', ['mkdir', 'touch', 'cp', 'install']],
] satisfies [InferredOperation, string[]][];

const shellName = /^(?:bash|\/bin\/bash|\/.*\.sh)$/;
const failedRedirection = /: line \d+: \/[^:]*: (?:Permission denied|Operation not permitted)$/;
const pythonDenial =
  /^PermissionError: \[Errno (?:1|13)\] (?:Operation not permitted|Permission denied): (['"])(\/[^'"\r\n\\]*)\1$/;
const pythonFrame = /^ {2}File "([^"]*)", line \d+, in (.+)$/;
const pythonMkdirLines = ['self._accessor.mkdir(self, mode)', 'os.mkdir(self, mode)'];

/** Returns the operation that an error line reports, from the program that wrote it. */
export function inferOperation(line: string): InferredOperation {
  const [program = ''] = line.trimStart().split(':', 1);
  const known = programsByOperation.find(([, programs]) => programs.includes(program));
  if (known) return known[0];
  return shellName.test(program) && failedRedirection.test(line) ? 'write' : 'process';
}

/** Returns the absolute path that an error line reports as refused. */
export function extractDeniedPath(line: string): string | undefined {
  if (line.startsWith('PermissionError:')) {
    const file = pythonDenial.exec(line)?.[2];
    return file && posix.normalize(file);
  }
  const marker = SEATBELT_DENIAL_MARKERS.find((text) => line.includes(text));
  if (!marker) return undefined;
  const fields = line.slice(0, line.indexOf(marker)).trimEnd().replace(/:$/, '');
  const file = fields
    .slice(fields.lastIndexOf(':') + 1)
    .trim()
    .replaceAll(/^['"]|['"]$/g, '');
  return posix.isAbsolute(file) ? posix.normalize(file) : undefined;
}

/** Returns "write" if the traceback before the line at `index` ends in pathlib's `mkdir`. */
export function inferPythonOperation(lines: readonly string[], index: number): 'write' | 'process' {
  const before = lines.slice(0, index).join('\n');
  const start = before.lastIndexOf('Traceback (most recent call last):');
  if (start < 0) return 'process';
  const traceback = before.slice(start).split('\n');
  const last = traceback.findLastIndex((line) => pythonFrame.test(line));
  const [, file = '', name] = pythonFrame.exec(traceback[last] ?? '') ?? [];
  const isPathlib = file.endsWith('/pathlib.py') || file.endsWith('/pathlib/_local.py');
  const source = traceback[last + 1]?.trim() ?? '';
  return isPathlib && name === 'mkdir' && pythonMkdirLines.includes(source) ? 'write' : 'process';
}

/** Tells which side of a plain `cp` was refused. Returns undefined for any other command. */
export function inferCopyOperation(input: {
  command?: string;
  cwd?: string;
  deniedPath: string;
}): 'write' | 'read' | 'process' | undefined {
  const { command, cwd, deniedPath } = input;
  if (!command || !cwd) return undefined;
  const [program = '', ...words] = tokenizeSimpleCommand(command) ?? [];
  if (posix.basename(program) !== 'cp') return undefined;
  const [source, target, ...others] = words[0] === '--' ? words.slice(1) : words;
  if (source === undefined || target === undefined || others.length > 0) return 'process';
  const destination = posix.resolve(cwd, target);
  if (destination === deniedPath) return 'write';
  const isCopiedInto = posix.join(destination, posix.basename(source)) === deniedPath;
  return isCopiedInto && isDirectory(destination) ? 'write' : 'read';
}

/** Returns the words of a single command, or undefined if the shell does more than pass them on. */
export function tokenizeSimpleCommand(command: string): string[] | undefined {
  const { words, redirection } = parsePlainCommand(command) ?? {};
  return redirection ? undefined : words;
}

function isDirectory(file: string): boolean {
  try {
    return statSync(file).isDirectory();
  } catch {
    return false;
  }
}
