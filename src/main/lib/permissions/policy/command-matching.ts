import { readShellScript } from '../shell-commands/read-script.ts';
import { findStartedCommands, programName } from '../shell-commands/started-commands.ts';

export type ShellDialect = 'posix' | 'powershell' | 'cmd';

/** Returns the words of each simple command. Syntax that cannot be read is split at its separators instead. */
export function splitSubcommands(command: string, dialect: ShellDialect): string[][] {
  const script = dialect === 'posix' ? readShellScript(command) : undefined;
  if (script) {
    return script.commands.flatMap(({ words }) =>
      words.length > 0 ? [words.map(({ value }) => value)] : [],
    );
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
  const script = readShellScript(command);
  const bodies = (script?.commands ?? [])
    .flatMap(({ redirections }) => redirections.flatMap(({ body }) => body ?? []))
    .toSorted((a, b) => a.start - b.start);
  let position = 0;
  const kept = bodies.map(({ start, end }) => {
    const text = script!.text.slice(position, Math.max(start, position));
    position = Math.max(end, position);
    return text;
  });
  return kept.join('') + (script?.text ?? command).slice(position);
}

/**
 * Returns whether the command starts a program that `predicate` accepts, also through shells and launchers. In a text
 * that cannot be read, every word counts.
 */
export function matchesInDialect(
  command: string,
  dialect: ShellDialect,
  predicate: (executable: string) => boolean,
): boolean {
  const { commands, unread } =
    dialect === 'posix' ? findStartedCommands(command) : { commands: [], unread: [command] };
  const isMatch = (word: string): boolean => predicate(programName(word));
  return (
    commands.some(({ programs }) => programs.some(({ value }) => isMatch(value))) ||
    unread.some((text) => text.split(/[\s;&|(){}<>`'"]+/).some(isMatch))
  );
}
