import { launchers, programName, shellCommandFlag, shells } from './executables.ts';
import { ShellReader, UnreadableCommand } from './shell-reader.ts';

export type ShellDialect = 'posix' | 'powershell' | 'cmd';

const launcherDepthLimit = 3;

/** Returns the words of each simple command. Syntax that cannot be read is split at its separators instead. */
export function splitSubcommands(command: string, dialect: ShellDialect): string[][] {
  try {
    if (dialect === 'posix') return new ShellReader(command).read();
  } catch (error) {
    if (!(error instanceof UnreadableCommand)) throw error;
  }
  return extractSegments(command).map((segment) =>
    Array.from(
      segment.matchAll(/"([^"]*)"|'([^']*)'|\S+/g),
      ([bare, double, single]) => double ?? single ?? bare,
    ),
  );
}

/** Returns the pieces of a command between its separators and brackets, quoted or not. */
export function extractSegments(command: string): string[] {
  return command.split(/[;&|\n(){}`]/).flatMap((segment) => segment.trim() || []);
}

/** Returns the command without the text of its here-documents, or unchanged if it cannot be read. */
export function stripHeredocBodies(command: string): string {
  const reader = new ShellReader(command);
  try {
    reader.read();
  } catch (error) {
    if (error instanceof UnreadableCommand) return command;
    throw error;
  }
  return reader.heredocBodies.reduceRight(
    (text, { start, end }) => text.slice(0, start) + text.slice(end),
    command,
  );
}

/** Returns whether the command starts a program that `predicate` accepts, also through shells and launchers. */
export function matchesInDialect(
  command: string,
  dialect: ShellDialect,
  predicate: (executable: string) => boolean,
  depth = 0,
): boolean {
  if (depth > launcherDepthLimit) return false;
  return splitSubcommands(command, dialect).some(([program = '', ...args]) => {
    const executable = programName(program);
    if (predicate(executable)) return true;
    const matchesFrom = (index: number, inner: ShellDialect): boolean =>
      matchesInDialect(args.slice(index).join(' '), inner, predicate, depth + 1);
    const flag = shells.has(executable) ? args.findIndex((arg) => shellCommandFlag.test(arg)) : -1;
    if (flag >= 0 && matchesFrom(flag + 1, 'posix')) return true;
    // A launcher names its program early; the bound keeps a crafted chain of launchers cheap.
    return (
      launchers.has(executable) &&
      args.slice(0, 16).some((_arg, index) => matchesFrom(index, dialect))
    );
  });
}
