import { createRequire } from 'node:module';
import type sh from 'mvdan-sh';

/** "git-bash" is the shell on Windows, where commands may end their lines with a carriage return. */
export type ShellKind = 'posix' | 'git-bash';

interface NodesByType {
  CallExpr: sh.CallExpr;
  DblQuoted: sh.DblQuoted;
  Lit: sh.Lit;
  SglQuoted: sh.SglQuoted;
  Stmt: sh.Stmt;
}

const require = createRequire(import.meta.url);
let syntax: typeof sh.syntax | undefined;

/** Loads the parser at first use, because that takes over 100 ms. */
function getSyntax(): typeof sh.syntax {
  if (!syntax) {
    // The library lifts the limit for the whole process.
    const { stackTraceLimit } = Error;
    ({ syntax } = require('mvdan-sh') as typeof sh);
    Error.stackTraceLimit = stackTraceLimit;
  }
  return syntax;
}

/** Returns the command's syntax tree, or undefined if it has a syntax error. Its offsets count UTF-8 bytes. */
export function parseShell(command: string): sh.File | undefined {
  const parser = getSyntax().NewParser();
  try {
    return parser.Parse(command, '');
  } catch {
    return undefined;
  }
}

export function isNode<Type extends keyof NodesByType>(
  node: sh.Node | null,
  type: Type,
): node is NodesByType[Type] {
  return node !== null && getSyntax().NodeType(node) === type;
}

/** Visits the node and its descendants in source order. Returning false skips a node's children. */
export function walk(root: sh.Node, visit: (node: sh.Node) => boolean): void {
  getSyntax().Walk(root, (node) => !node || visit(node));
}

/** Returns the calls that name a program, including those nested in substitutions. */
export function findCalls(root: sh.Node): sh.CallExpr[] {
  const calls: sh.CallExpr[] = [];
  walk(root, (node) => {
    if (isNode(node, 'CallExpr') && node.Args.length > 0) calls.push(node);
    return true;
  });
  return calls;
}

/** Returns a word's text, or undefined if any part of it is known only at run time. */
export function readWord(
  word: sh.Word | null | undefined,
  shellKind: ShellKind = 'posix',
): string | undefined {
  const parts = word?.Parts.map((part) => readPart(part, shellKind));
  return parts?.includes(undefined) ? undefined : parts?.join('');
}

function readPart(part: sh.WordPart, shellKind: ShellKind): string | undefined {
  if (isNode(part, 'Lit')) return part.Value ? readUnquoted(part.Value, shellKind) : undefined;
  if (isNode(part, 'SglQuoted'))
    return part.Dollar && part.Value.includes('\\') ? undefined : part.Value;
  if (!isNode(part, 'DblQuoted') || part.Dollar) return undefined;
  const pieces = part.Parts.filter((piece) => isNode(piece, 'Lit'));
  if (pieces.length < part.Parts.length) return undefined;
  const text = pieces.map((piece) => piece.Value).join('');
  return text.replaceAll(/\\(?:([$`"\\])|\n)/g, '$1');
}

function readUnquoted(text: string, shellKind: ShellKind): string {
  return text.replaceAll(shellKind === 'git-bash' ? /\\(?:\r?\n|([^]))/g : /\\(?:\n|([^]))/g, '$1');
}
