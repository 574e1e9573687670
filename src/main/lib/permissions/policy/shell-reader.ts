/** Thrown for shell syntax that the reader does not support. */
export class UnreadableCommand extends Error {
  override readonly name = 'UnreadableCommand';
}

/** A placeholder for the part of a word that is known only at run time. */
const unknown = '\0';
const beforePrograms = new Set([
  'if',
  'then',
  'else',
  'elif',
  'while',
  'until',
  'do',
  'time',
  '!',
  '{',
]);
const assignment = /^[A-Za-z_]\w*\+?=/;

/**
 * Extracts the program calls, with their arguments, from a POSIX shell command. It supports everyday syntax and
 * throws `UnreadableCommand` for the rest.
 */
export class ShellReader {
  readonly #text: string;
  #position = 0;
  readonly #calls: string[][] = [];
  /** The here-documents whose text starts after the current line. */
  readonly #heredocs: { delimiter: string; isQuoted: boolean; stripsTabs: boolean }[] = [];
  readonly heredocBodies: { start: number; end: number }[] = [];

  constructor(text: string) {
    this.#text = text;
  }

  read(): string[][] {
    this.#readList('');
    if (this.#heredocs.length > 0) throw new UnreadableCommand();
    return this.#calls;
  }

  #readList(end: '' | ')'): void {
    let words: string[] = [];
    const finish = (): void => {
      this.#addCall(words);
      words = [];
    };
    for (;;) {
      const next = this.#text[this.#position] ?? '';
      if (next === end) {
        this.#position++;
        return finish();
      }
      if (next === '' || next === ')') throw new UnreadableCommand();
      if (next === ' ' || next === '\t') this.#position++;
      else if (/[;&|\n]/.test(next)) {
        this.#position++;
        finish();
        if (next === '\n') this.#skipHeredocBodies(end);
      } else if (next === '#') this.#skip(/[^\n]*/y);
      else if (next === '(') {
        // A parenthesis after a word starts a function or an array.
        if (words.length > 0) throw new UnreadableCommand();
        this.#position++;
        this.#readList(')');
      } else if (next === '<' || next === '>') this.#readRedirection();
      else {
        const word = this.#readWord();
        // The number in "2>file" is a file descriptor, not an argument.
        if (!/^\d+$/.test(word) || !/[<>]/.test(this.#text[this.#position] ?? '')) words.push(word);
      }
    }
  }

  #addCall(words: string[]): void {
    const start = words.findIndex(
      // Options are skipped because "time -p" may precede the program.
      (word) => !beforePrograms.has(word) && !assignment.test(word) && !word.startsWith('-'),
    );
    if (start < 0) return;
    const call = words.slice(start);
    if (call[0] === 'function' || call[0] === 'coproc') throw new UnreadableCommand();
    this.#calls.push(call);
  }

  #readRedirection(): void {
    const operator = this.#skip(/<<<?|[<>]\(?/y);
    if (operator === '<<') return this.#readHeredocDelimiter();
    if (operator.endsWith('(')) this.#readList(')');
    else this.#skip(/[<>&|]?[ \t]*/y);
    this.#readWord();
  }

  #readHeredocDelimiter(): void {
    const stripsTabs = this.#skip(/-?[ \t]*/y).startsWith('-');
    const word = this.#skip(/(['"]?)\w+\1(?=[ \t\n;&|<>])/y);
    if (word === '') throw new UnreadableCommand();
    const delimiter = word.replaceAll(/['"]/g, '');
    this.#heredocs.push({ delimiter, isQuoted: delimiter !== word, stripsTabs });
  }

  #skipHeredocBodies(listEnd: '' | ')'): void {
    for (const { delimiter, isQuoted, stripsTabs } of this.#heredocs.splice(0)) {
      const start = this.#position;
      const body = this.#skip(
        new RegExp(`(?:[^\\n]*\\n)*?${stripsTabs ? '\\t*' : ''}${delimiter}(?=\\n|$)`, 'y'),
      );
      // An unquoted body is expanded, so it can run commands. Shells disagree about bodies inside brackets.
      if (body === '' || listEnd === ')' || (!isQuoted && /[$`\\]/.test(body)))
        throw new UnreadableCommand();
      this.heredocBodies.push({ start, end: this.#position - delimiter.length });
    }
  }

  #readWord(): string {
    let word = '';
    for (;;) {
      word += this.#skip(/[^ \t\n;&|()<>'"\\$`*?[{]+/y);
      const next = this.#text[this.#position] ?? '';
      if (next === '' || /[ \t\n;&|()<>]/.test(next)) return word;
      this.#position++;
      if (next === "'") word += this.#readTo("'");
      else if (next === '"') word += this.#readQuoted();
      else if (next === '\\') word += this.#skip(/[^]/y).replace('\n', '');
      else if (next === '$') word += this.#readExpansion();
      else if (next === '`') word += this.#readBackquoted();
      else if (next === '{' && /[ \t\n}]/.test(this.#text[this.#position] ?? ' ')) word += next;
      else word += unknown;
    }
  }

  #readQuoted(): string {
    let text = '';
    for (;;) {
      text += this.#skip(/[^"\\$`]+/y);
      const next = this.#text[this.#position++];
      if (next === '"') return text;
      if (next === '$') text += this.#readExpansion();
      else if (next === '`') text += this.#readBackquoted();
      else if (next === '\\') text += this.#skip(/[^]/y);
      else throw new UnreadableCommand();
    }
  }

  #readExpansion(): string {
    const next = this.#text[this.#position];
    if (next === '(') {
      this.#position++;
      this.#readList(')');
    } else if (next === '{') {
      // A quoted "}" would not end the expansion, so quotes are not supported here.
      if (/[$`'"\\]/.test(this.#readTo('}'))) throw new UnreadableCommand();
    } else if (next === "'" || next === '"') {
      // Escape sequences could spell any program name.
      throw new UnreadableCommand();
    } else if (this.#skip(/\w+|[@*#?!$-]/y) === '') return '$';
    return unknown;
  }

  #readBackquoted(): string {
    const text = this.#readTo('`');
    if (text.includes('\\')) throw new UnreadableCommand();
    this.#calls.push(...new ShellReader(text).read());
    return unknown;
  }

  #readTo(end: string): string {
    const start = this.#position;
    const stop = this.#text.indexOf(end, start);
    if (stop < 0) throw new UnreadableCommand();
    this.#position = stop + 1;
    return this.#text.slice(start, stop);
  }

  #skip(pattern: RegExp): string {
    pattern.lastIndex = this.#position;
    const text = pattern.exec(this.#text)?.[0] ?? '';
    this.#position += text.length;
    return text;
  }
}

export function isKnownWord(word: string): boolean {
  return !word.includes(unknown);
}
