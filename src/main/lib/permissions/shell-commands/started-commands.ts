import { readShellScript } from './read-script.ts';
import type { ShellWord, SimpleCommand } from './shell-command.ts';

export interface StartedCommand {
  words: readonly ShellWord[];
  /** The words that may name a program. There are several behind a launcher such as sudo. */
  programs: readonly ShellWord[];
  /** The words that may name what comes through its standard input: a redirected file, and the arguments of the command before. */
  inputs: readonly ShellWord[];
}

interface StartedCommands {
  commands: readonly StartedCommand[];
  /** The texts that run as commands, but could not be read. */
  unread: readonly string[];
  /** False if other commands may start too. */
  isComplete: boolean;
}

/** These programs start another program that is named in their arguments. */
const launchers = new Set(
  (
    'builtin busybox chroot command doas env exec find flock ionice nice nohup parallel pkexec runas ' +
    'setsid ssh stdbuf strace su sudo time timeout unshare watch xargs'
  ).split(' '),
);
const shells = new Set(['ash', 'bash', 'csh', 'dash', 'fish', 'ksh', 'sh', 'su', 'tcsh', 'zsh']);
/** These programs accept a whole command line as a single argument. */
const textTakers = new Set(['env', 'flock', 'parallel', 'ssh', 'watch']);

const shellCommandFlag = /^-[a-z]*c/i;
const findAction = /^-(?:exec|ok)(?:dir)?$/;
const maxDepth = 4;
/** Limits the length of all nested texts together, because each level could repeat the one before. */
const maxNestedLength = 400_000;

export function programName(word: string): string {
  const name = word.slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1);
  return name.toLowerCase().replace(/\.(?:exe|cmd|bat|com)$/, '');
}

/**
 * Lists every command that a text starts, also through launchers and through shells that get commands as an argument
 * or a here-document.
 */
export function findStartedCommands(text: string): StartedCommands {
  const search = new Search();
  search.addText(text);
  return search;
}

/** Lists what one command starts. `previous` is the command before it, which may write to its standard input. */
export function findCommandsStartedBy(
  command: SimpleCommand,
  previous?: SimpleCommand,
): StartedCommands {
  const search = new Search();
  search.addCommand(command, previous, 0);
  return search;
}

class Search implements StartedCommands {
  readonly commands: StartedCommand[] = [];
  readonly unread: string[] = [];
  isComplete = true;
  #length = 0;

  addText(text: string, depth = 0): void {
    // Even a short text costs some time.
    if (depth > 0) this.#length += text.length + 100;
    const isTooMuch = depth > maxDepth || this.#length > maxNestedLength;
    const script = isTooMuch ? undefined : readShellScript(text);
    if (!script) {
      this.isComplete = false;
      this.unread.push(text);
      return;
    }
    const { commands } = script;
    commands.forEach((command, index) => this.addCommand(command, commands[index - 1], depth));
  }

  addCommand(command: SimpleCommand, previous: SimpleCommand | undefined, depth: number): void {
    const { words } = command;
    if (words.length === 0) return;
    const programs = listPrograms(words);
    const files = command.redirections.filter(({ operator }) => operator === '<');
    const inputs = [...files.map(({ target }) => target), ...(previous?.words.slice(1) ?? [])];
    this.commands.push({ words, programs, inputs });
    const names = programs.map(({ value }) => programName(value));
    const texts: ShellWord[] = [];
    if (names.some((name) => textTakers.has(name))) {
      texts.push(...words.filter(({ value }) => value.includes(' ')));
    }
    const shell = names.findIndex((name) => shells.has(name));
    if (shell >= 0) {
      const given = words.slice(words.indexOf(programs[shell]!) + 1);
      const option = given.find(({ value }) => shellCommandFlag.test(value));
      const operands = given.filter(({ value }) => !/^-|^[;+]$/.test(value));
      // Options may follow "-c", so every later word that is not an option is treated as a command line.
      if (option) texts.push(...operands.filter(({ start }) => start > option.start));
      this.#addInput(command, operands.length === 0 ? previous : undefined, depth);
      if (operands.length === 0 && !readsText(command)) this.isComplete = false;
    }
    if (names.includes('eval') || names.includes('trap')) {
      this.#addNested(
        words
          .slice(1)
          .map(({ value }) => value)
          .join(' '),
        words.some(isDynamic),
        depth,
      );
    }
    for (const each of texts) this.#addNested(each.value, isDynamic(each), depth);
  }

  /** Adds what a shell reads from a here-document or, without one, from the `writer` before it. */
  #addInput(
    { redirections }: SimpleCommand,
    writer: SimpleCommand | undefined,
    depth: number,
  ): void {
    for (const { operator, target, body } of redirections) {
      if (body) this.#addNested(body.text, body.isExpanded, depth);
      else if (operator === '<<<') this.#addNested(target.value, isDynamic(target), depth);
    }
    if (!writer) return;
    this.#addNested(
      writer.words
        .slice(1)
        .map(({ value }) => value)
        .join(' '),
      true,
      depth,
    );
    for (const { body } of writer.redirections) if (body) this.#addNested(body.text, true, depth);
  }

  #addNested(text: string, isExpanded: boolean, depth: number): void {
    if (isExpanded) this.isComplete = false;
    this.addText(text, depth + 1);
  }
}

function readsText({ redirections }: SimpleCommand): boolean {
  return redirections.some(({ operator }) => operator.startsWith('<<'));
}

function listPrograms(words: readonly ShellWord[]): readonly ShellWord[] {
  const name = programName(words[0]!.value);
  const isLookUp = name === 'command' && /^-[vV]$/.test(words[1]?.value ?? '');
  if (!launchers.has(name) || isLookUp) return words.slice(0, 1);
  return name === 'find'
    ? words.filter((_word, index) => index === 0 || findAction.test(words[index - 1]!.value))
    : words;
}

function isDynamic({ dynamic }: ShellWord): boolean {
  return dynamic !== undefined;
}
