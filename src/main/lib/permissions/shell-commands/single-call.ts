import { readLiteralWords, readShellScript } from './read-script.ts';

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
  const script = readShellScript(command);
  const [simple, ...others] = script?.isPlainList ? script.commands : [];
  const words = simple && readLiteralWords(simple.words);
  const assignments = simple && readLiteralWords(simple.assignments);
  if (!words || !assignments || others.length > 0) return undefined;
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
