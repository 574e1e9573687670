import { parsePlainCommand } from '../shell-commands/plain-command.ts';

type LiteralCommandClass = 'pwd' | 'noop' | 'command_lookup' | 'print';

const maxLength = 4096;
/** These are refused even in quotes, so that a mistake about quoting can do no harm. */
const specialCharacter = /[\p{Cc}$`;|&<>(){}*?!~#]/u;

/** Returns the words of a command in which the shell expands nothing, or undefined for any other. */
function parseLiteralCommand(command: string): string[] | undefined {
  if (command.length > maxLength || specialCharacter.test(command)) return undefined;
  if (command.replaceAll(/'[^']*'/g, '').includes('\\')) return undefined;
  const { words, redirection } = parsePlainCommand(command) ?? {};
  return redirection ? undefined : words;
}

/** Returns the class of a command that certainly changes nothing, or undefined. */
export function classifyLiteralCommand(command: string): LiteralCommandClass | undefined {
  const [program = '', ...args] = parseLiteralCommand(command) ?? [];
  const [first, ...rest] = args;
  switch (program) {
    case 'pwd':
      return first === undefined || (/^-[LP]$/.test(first) && rest.length === 0)
        ? 'pwd'
        : undefined;
    case 'true':
    case 'false':
    case ':':
      return args.length === 0 ? 'noop' : undefined;
    case 'command':
    case 'type': {
      const hasNames = rest.length > 0 && rest.every((name) => /^[A-Za-z_][\w-]*$/.test(name));
      return hasNames && first === (program === 'type' ? '-t' : '-v')
        ? 'command_lookup'
        : undefined;
    }
    case 'echo':
      return args.every((arg) => !arg.startsWith('-') || /^-[nEe]+$/.test(arg))
        ? 'print'
        : undefined;
    case 'printf':
      // "-v" and "%n" would assign variables.
      return first !== undefined && /^(?!-)(?:[^%]|%[%sbq])*$/.test(first) ? 'print' : undefined;
    default:
      return undefined;
  }
}
