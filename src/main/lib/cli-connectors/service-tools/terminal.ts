import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';

/** Windows has no such program. */
export const hasTerminal = process.platform !== 'win32';

/**
 * Returns the command that gives a tool a terminal, for the few questions that tools answer only there. What is piped to
 * it arrives as if typed, and may be part of the output.
 */
export function wrapInTerminal(
  file: string,
  args: readonly string[],
  platform = process.platform,
): [file: string, args: string[]] {
  if (platform === 'darwin') {
    // The program refuses a socket as its input, which Node gives its children in place of a pipe.
    const command = 'cat | /usr/bin/script -q /dev/null "$@"';
    return ['/bin/sh', ['-c', command, 'sh', file, ...args]];
  }
  return ['script', ['-qec', [file, ...args].map(quoteForBash).join(' '), '/dev/null']];
}
