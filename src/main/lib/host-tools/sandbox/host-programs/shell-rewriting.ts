import {
  readLiteralWords,
  readShellScript,
} from '#main/lib/permissions/shell-commands/read-script.ts';
import type {
  ShellWord,
  SimpleCommand,
  Statement,
} from '#main/lib/permissions/shell-commands/shell-command.ts';

type IsHostProgram = (word: string) => boolean;

/** Replaces the text from `start` to `end`. */
interface Edit {
  start: number;
  end: number;
  text: string;
}

const statusVariable = '__devizovev_host_program_status';

/** Replaces each program word for which the callback returns a text. An invalid command stays unchanged. */
export function rewriteHostProgramCommand(
  command: string,
  replace: (word: string) => string | undefined,
): string {
  const script = readShellScript(command);
  if (!script) return command;
  const edits = script.commands.flatMap((call): Edit[] => {
    const word = findProgramWord(call);
    const text = word && replace(word.value);
    return text ? [{ start: word.start, end: word.end, text }] : [];
  });
  return edits.length > 0 ? applyEdits(script.text, edits) : command;
}

/** Returns the words of a command that is a single call with nothing for a shell to interpret. */
export function getStandaloneHostProgramArguments(command: string): string[] | undefined {
  const script = readShellScript(command);
  const [call, ...others] = script?.commands ?? [];
  if (!call || others.length > 0) return undefined;
  const isPlain = script?.isPlainList && call.assignments.length + call.redirections.length === 0;
  return isPlain ? readLiteralWords(call.words) : undefined;
}

/** Returns the command to run if it puts a host program in the background. A single one loses its "&". */
export function takeHostProgramBackgroundCommand(
  command: string,
  isHostProgram: IsHostProgram,
): string | undefined {
  const script = readShellScript(command);
  if (!script || script.commands.some((call) => findProgramWord(call)?.value === 'wait'))
    return undefined;
  const outermost = script.statements.filter(({ isOutermost }) => isOutermost);
  const statement = outermost.find((each) => isBackgroundCall(each, isHostProgram));
  if (!statement) return undefined;
  if (outermost.length > 1) return command;
  return applyEdits(script.text, [{ start: statement.end, end: statement.end + 1, text: '' }]);
}

/** Wraps each host program that runs in the background, so that its job exits with the program's status. */
export function superviseHostProgramBackgroundCommands(
  command: string,
  isHostProgram: IsHostProgram,
): string {
  const script = readShellScript(command);
  if (!script) return command;
  const edits: Edit[] = [];
  let next = Infinity;
  // A statement comes after those that it holds, which need no wrapper of their own.
  for (const statement of script.statements.toReversed()) {
    const { start, end } = statement;
    if (end > next || !isBackgroundCall(statement, isHostProgram)) continue;
    next = start;
    // The text of a here-document would follow the wrong line.
    if (hasHereDocument(statement)) continue;
    edits.push(
      { start, end: start, text: '{\n(\n' },
      { start: end, end, text: `\n)\n${statusVariable}=$?\nexit "$${statusVariable}"\n} ` },
    );
  }
  return edits.length > 0 ? applyEdits(script.text, edits) : command;
}

function isBackgroundCall(
  { isBackground, commands }: Statement,
  isHostProgram: IsHostProgram,
): boolean {
  return isBackground && commands.some((call) => isHostProgram(findProgramWord(call)?.value ?? ''));
}

function hasHereDocument({ commands }: Statement): boolean {
  return commands.some(({ redirections }) => redirections.some(({ body }) => body));
}

/** Returns the word that names the program, behind "exec" and "command". */
function findProgramWord({ words: [first, second] }: SimpleCommand): ShellWord | undefined {
  const isWrapped = second && ['exec', 'command'].includes(first!.value);
  const word = isWrapped ? second : first;
  return word?.dynamic || (isWrapped && word?.value.startsWith('-')) ? undefined : word;
}

function applyEdits(text: string, edits: Edit[]): string {
  let position = 0;
  const pieces = edits
    .toSorted((a, b) => a.start - b.start)
    .map((edit) => {
      const kept = text.slice(position, edit.start);
      position = edit.end;
      return kept + edit.text;
    });
  return pieces.join('') + text.slice(position);
}
