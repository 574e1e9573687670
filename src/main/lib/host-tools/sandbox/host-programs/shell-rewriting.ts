import type sh from 'mvdan-sh';
import { findCalls, isNode, parseShell, readWord, walk } from '../../shell/shell-syntax.ts';

type IsHostProgram = (word: string) => boolean;

/** Replaces the bytes from `start` to `end`. */
interface Edit {
  start: number;
  end: number;
  text: string;
}

const statusVariable = '__devizovev_host_program_status';
const ampersand = 0x26;

/** Replaces each program word for which the callback returns a text. An invalid command stays unchanged. */
export function rewriteHostProgramCommand(
  command: string,
  replace: (word: string) => string | undefined,
): string {
  const script = parseShell(command);
  const edits = (script ? findProgramWords(script) : []).flatMap(({ word, name }) => {
    const text = replace(name);
    return text ? { start: word.Pos().Offset(), end: word.End().Offset(), text } : [];
  });
  return applyEdits(command, edits);
}

/** Returns the words of a command that is a single call with nothing for a shell to interpret. */
export function getStandaloneHostProgramArguments(command: string): string[] | undefined {
  const [statement, ...others] = parseShell(command)?.Stmts ?? [];
  if (!statement || others.length > 0) return undefined;
  const { Cmd: call, Negated, Coprocess, Redirs } = statement;
  if (Negated || Coprocess || Redirs.length > 0) return undefined;
  if (!isNode(call, 'CallExpr') || call.Assigns.length > 0) return undefined;
  const words = call.Args.flatMap((word) => readWord(word) ?? []);
  const isPlain =
    words.length === call.Args.length && !words.some((word) => /[*?[\]{}~]/.test(word));
  return isPlain ? words : undefined;
}

/** Returns the command to run if it puts a host program in the background. A single one loses its "&". */
export function takeHostProgramBackgroundCommand(
  command: string,
  isHostProgram: IsHostProgram,
): string | undefined {
  const script = parseShell(command);
  if (!script || invokes(script, (name) => name === 'wait')) return undefined;
  const statement = script.Stmts.find((each) => each?.Background && invokes(each, isHostProgram));
  if (!statement) return undefined;
  if (script.Stmts.length > 1) return command;
  const start = statement.Semicolon.Offset();
  if (Buffer.from(command)[start] !== ampersand) return undefined;
  return applyEdits(command, [{ start, end: start + 1, text: '' }]);
}

/** Wraps each host program that runs in the background, so that its job exits with the program's status. */
export function superviseHostProgramBackgroundCommands(
  command: string,
  isHostProgram: IsHostProgram,
): string {
  const script = parseShell(command);
  if (!script) return command;
  const edits: Edit[] = [];
  const insert = (position: sh.Pos, text: string): void => {
    edits.push({ start: position.Offset(), end: position.Offset(), text });
  };
  walk(script, (node) => {
    if (!isNode(node, 'Stmt') || !node.Background || !invokes(node, isHostProgram)) return true;
    insert(node.Pos(), '{\n(\n');
    insert(node.Semicolon, `\n)\n${statusVariable}=$?\nexit "$${statusVariable}"\n} `);
    return false;
  });
  return applyEdits(command, edits);
}

function invokes(node: sh.Node, test: IsHostProgram): boolean {
  return findProgramWords(node).some(({ name }) => test(name));
}

function findProgramWords(root: sh.Node): { word: sh.Word; name: string }[] {
  return findCalls(root).flatMap(({ Args: [first, second] }) => {
    const isWrapped = second && ['exec', 'command'].includes(readWord(first) ?? '');
    const word = isWrapped ? second : first;
    const name = readWord(word);
    return word && name !== undefined && !(isWrapped && name.startsWith('-')) ? { word, name } : [];
  });
}

function applyEdits(command: string, edits: Edit[]): string {
  let bytes = Buffer.from(command);
  for (const { start, end, text } of edits.toSorted((a, b) => b.start - a.start)) {
    bytes = Buffer.concat([bytes.subarray(0, start), Buffer.from(text), bytes.subarray(end)]);
  }
  return bytes.toString();
}
