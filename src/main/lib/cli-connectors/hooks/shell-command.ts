import path from 'node:path';
import {
  type CommandNode,
  parse,
  type Pipeline,
  type Redirection,
  type Statement,
  type Word,
} from 'unbash';
import type { CommandLine } from './created-pages.ts';

type Step = CommandNode | Pipeline;

const maxTextLength = 65_536;
/** The parser's time grows with the square of their number. */
const maxSubstitutions = 100;
const maxWrappers = 8;
const literalParts: readonly string[] = ['Literal', 'SingleQuoted', 'AnsiCQuoted'];
const wrappers = ['env', 'command', 'exec', 'nohup', 'sudo'];
/** Programs that print what they read, or too little of it to be JSON. */
const forwarder =
  /^(?:cat(?: -)?|(?:head|tail)(?: -n ?\d+| -\d+| --lines[= ]\d+)?|jq(?: -c| --compact-output)? \.)$/;

/**
 * Returns the command that has printed the output of a shell command. Returns undefined if the text does not prove which
 * it is, for example because the output goes into a file or to another program.
 */
export function parseObservedCliCommand(text: string): CommandLine | undefined {
  const substitutions = text.match(/[$<>]\(/g) ?? [];
  if (text.length > maxTextLength || substitutions.length > maxSubstitutions) return undefined;
  const { commands, errors = [] } = parse(text);
  const steps = commands.flatMap(readSteps);
  const last = steps.pop();
  // The steps before the last one must not print JSON.
  const isProven = steps.every(
    (step) => step?.type === 'Command' && !/[{[]/.test(text.slice(step.pos, step.end)),
  );
  return last && isProven && errors.length === 0 ? readStep(last, text) : undefined;
}

/** Returns undefined as the only step if nobody can tell what has run, or when. */
function readSteps({ command, background }: Statement): readonly (Step | undefined)[] {
  if (background) return [undefined];
  if (command.type !== 'AndOr') return [command];
  return command.operators.includes('||') ? [undefined] : command.commands;
}

function readStep(step: Step, text: string): CommandLine | undefined {
  if (step.type !== 'Pipeline') return readCommand(step);
  const { commands, operators, prefixes } = step;
  const [command, reader] = commands;
  const isForwarded =
    prefixes.length === 0 &&
    operators.join('') === '|' &&
    forwarder.test(text.slice(reader!.pos, reader!.end));
  return isForwarded ? readCommand(command!) : undefined;
}

function readCommand(node: CommandNode): CommandLine | undefined {
  if (node.type !== 'Command' || !node.name || !node.redirects.every(keepsOutput)) return undefined;
  const words = [node.name, ...node.args.filter((word) => word.type === 'Word')];
  for (let layer = 0; layer <= maxWrappers; layer++) {
    const command = path.basename(readWord(words.shift()) ?? '');
    if (!wrappers.includes(command)) {
      // An expansion without quotes may stand for several words.
      return words.every(isOneWord) ? { command, args: words.map(readWord) } : undefined;
    }
    while (/^\w+=|^--$/.test(words[0]?.text ?? '')) words.shift();
  }
  return undefined;
}

/** Returns whether the standard output still goes where that of the shell goes. */
function keepsOutput(redirection: Redirection): boolean {
  if (redirection.type !== 'Redirect' || redirection.operator === '<') return true;
  const { operator, descriptor, target } = redirection;
  const isError = descriptor?.type === 'FileDescriptor' && descriptor.value === 2;
  return isError && ['>/dev/null', '>&1'].includes(`${operator}${target?.value}`);
}

/** Returns undefined for a word whose value depends on the shell. */
function readWord(word: Word | undefined): string | undefined {
  const isLiteral = word?.parts?.every((part) =>
    part.type === 'DoubleQuoted'
      ? part.parts.every(({ type }) => type === 'Literal')
      : literalParts.includes(part.type),
  );
  return isLiteral === false ? undefined : word?.value;
}

function isOneWord({ parts = [] }: Word): boolean {
  return parts.every(({ type }) => type === 'DoubleQuoted' || literalParts.includes(type));
}
