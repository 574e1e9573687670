import type { Redirection } from './shell-command.ts';

/** Returns whether the shell itself creates or changes a file for the redirection. */
export function writesFile({ operator, target: { value } }: Redirection): boolean {
  if (operator.startsWith('<') && operator !== '<>') return false;
  return value !== '/dev/null' && !(operator === '>&' && /^(?:\d+|-)$/.test(value));
}

/** Returns whether a redirection leads to a device. Bash opens connections to the names below "/dev/tcp". */
export function isDevice(target: string): boolean {
  return target.startsWith('/dev/') && target !== '/dev/null';
}
