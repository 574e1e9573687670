import { isRepeatable } from '#main/lib/permissions/repeatable-command.ts';
import type { ShellKind } from '#main/lib/permissions/shell-commands/shell-command.ts';

/** Returns whether the command's text alone fixes what it does, so that one approval may cover its repetitions. */
export function canReuseVzxHostShellCommandExactly(command: string, shellKind: ShellKind): boolean {
  return isRepeatable(command, shellKind);
}
