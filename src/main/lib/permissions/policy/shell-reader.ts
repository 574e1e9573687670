/** The text does more than this reader can follow. */
export class UnreadableCommand extends Error {
  override readonly name = 'UnreadableCommand';
}

/** Stands in a word for what is known only when the command runs. */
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
 * Finds the programs that a POSIX shell would start for a text, each with its words as the program gets
 * them. It reads what people and models write every day and gives up on everything else.
 */
export class ShellReader {
  readonly #text: string;
  #position = 0;
  readonly #calls: string[][] = [];

  constructor(text: string) {
    this.#text = text;
  }

  read(): string[][] {
    this.#readList('');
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
      } else if (next === '#') this.#skip(/[^\n]*/y);
      else if (next === '(') {
        // Of a function or an array.
        if (words.length > 0) throw new UnreadableCommand();
        this.#position++;
        this.#readList(')');
      } else if (next === '<' || next === '>') this.#readRedirection();
      else {
        const word = this.#readWord();
        // In "2>file" it is no word but says which output goes there.
        if (!/^\d+$/.test(word) || !/[<>]/.test(this.#text[this.#position] ?? '')) words.push(word);
      }
    }
  }

  #addCall(words: string[]): void {
    const start = words.findIndex(
      // "time" has an option.
      (word) => !beforePrograms.has(word) && !assignment.test(word) && !word.startsWith('-'),
    );
    if (start < 0) return;
    const call = words.slice(start);
    if (call[0] === 'function' || call[0] === 'coproc') throw new UnreadableCommand();
    this.#calls.push(call);
  }

  #readRedirection(): void {
    const operator = this.#skip(/<<<?|[<>]\(?/y);
    if (operator === '<<') throw new UnreadableCommand();
    if (operator.endsWith('(')) this.#readList(')');
    else this.#skip(/[<>&|]?[ \t]*/y);
    this.#readWord();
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
      // A quoted "}" does not end it.
      if (/[$`'"\\]/.test(this.#readTo('}'))) throw new UnreadableCommand();
    } else if (next === "'" || next === '"') {
      // Escapes can spell any word.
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
