import { readLiteralWords, readShellScript } from './read-script.ts';
import type { SimpleCommand } from './shell-command.ts';

/** A command that calls one program with fixed words. */
export interface SingleCall {
  words: string[];
  /** The variables that are set for this call alone, such as "A=1". */
  assignments: string[];
  /** What the command itself holds for the program's standard input. */
  input?: string;
  /** The file from which the program gets its standard input instead. */
  inputFile?: string;
}

/** Returns undefined for a command that does more than one call, or whose words or input the shell would change. */
export function readSingleCall(command: string): SingleCall | undefined {
  const [call, ...others] = readCalls(command);
  return others.length === 0 ? call : undefined;
}

/** Returns the calls that a command makes one after the other, or none if one of them is not such a call. */
export function readCalls(command: string): SingleCall[] {
  const script = readShellScript(command);
  const commands = script?.isPlainList ? script.commands : [];
  // In a pipe, a call would get its input from another one.
  if (commands.some(({ process }) => process !== commands[0]?.process)) return [];
  const calls = commands.map(readCall);
  return calls.every((call) => call !== undefined) ? calls : [];
}

function readCall(simple: SimpleCommand): SingleCall | undefined {
  const words = readLiteralWords(simple.words);
  const assignments = readLiteralWords(simple.assignments);
  if (!words || !assignments) return undefined;
  const call = { words, assignments };
  // All output goes to the same place anyway.
  const [redirection, ...more] = simple.redirections.filter(
    ({ operator, descriptor, target }) => `${descriptor}${operator}${target.value}` !== '2>&1',
  );
  if (!redirection) return call;
  const { operator, descriptor, target, body } = redirection;
  if (more.length > 0 || descriptor !== '') return undefined;
  if (body) {
    // Without quotes around its end mark, the shell also removes backslashes before these.
    const isChanged =
      body.isExpanded || (target.raw === target.value && /\\[$`\\\n]/.test(body.text));
    return isChanged ? undefined : { ...call, input: body.text };
  }
  if (target.dynamic) return undefined;
  if (operator === '<<<') return { ...call, input: `${target.value}\n` };
  return operator === '<' ? { ...call, inputFile: target.value } : undefined;
}
