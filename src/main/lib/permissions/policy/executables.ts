import { findStartedCommands, programName } from '../shell-commands/started-commands.ts';

const elevators = new Set(['doas', 'gsudo', 'kdesu', 'pkexec', 'runas', 'su', 'sudo']);

/**
 * Returns the programs that a command starts, including nested ones. Returns undefined if the command cannot be
 * analysed, in which case it may start anything.
 */
export function findExecutables(command: string): string[] | undefined {
  const { commands, isComplete } = findStartedCommands(command);
  const programs = commands.flatMap((started) => started.programs);
  const areKnown = programs.every(({ dynamic }) => dynamic === undefined || dynamic === 'home');
  return isComplete && areKnown ? programs.map(({ value }) => programName(value)) : undefined;
}

export function isElevated(executables: readonly string[]): boolean {
  return executables.some((name) => elevators.has(name));
}
