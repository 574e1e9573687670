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
  if (platform === 'darwin') return ['/usr/bin/script', ['-q', '/dev/null', file, ...args]];
  return ['script', ['-qec', [file, ...args].map(quoteForBash).join(' '), '/dev/null']];
}
