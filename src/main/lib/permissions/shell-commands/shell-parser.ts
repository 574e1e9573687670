import { CodedError } from '#shared/errors.ts';
import type {
  Redirection,
  ShellProcess,
  ShellScript,
  ShellWord,
  SimpleCommand,
  Statement,
} from './shell-command.ts';

/** Thrown for a syntax error, and for the rare syntax on which shells disagree. */
export class UnreadableCommand extends CodedError {
  constructor() {
    super('SHELL_COMMAND_UNREADABLE');
  }
}

interface HereDocument {
  redirection: Redirection;
  delimiter: string;
  isQuoted: boolean;
  stripsTabs: boolean;
}

/** A word and what the grammar needs to know about it. */
interface Token extends ShellWord {
  /** True if no part is quoted, escaped or expanded. Only such a word can be reserved. */
  isBare: boolean;
}

const maxDepth = 200;
const assignment = /^[A-Za-z_]\w*(?:\[[^\]]*\])?\+?=/;
const arrayStart = /^[A-Za-z_]\w*\+?=$/;
const indexedName = /^[A-Za-z_]\w*\[/;
const operatorEnd = /^[;&|<>(]$/;
/** These expansions only read a variable. Others assign one, or evaluate text as an expression. */
const plainParameter = /#?(?:\w+|[@*#?!$-])(?:\}|:?[-+?]|[#%/^,])/y;
/** With these operators, a test evaluates its operands, and runs the substitutions in quoted ones. */
const evaluatingTest = /^-(?:eq|ne|[lg][te]|[vR])$/;
const closingWords = new Set(['}', 'then', 'elif', 'else', 'fi', 'do', 'done', 'esac']);

/**
 * Parses a command of bash in time proportional to its length. It is as strict as needed to find each command that
 * would start, and throws `UnreadableCommand` where it cannot be sure.
 */
export class ShellParser {
  readonly #text: string;
  /** The position of the text in the whole script. */
  readonly #offset: number;
  readonly #commands: SimpleCommand[];
  readonly #statements: Statement[];
  /** Shared with the parsers of nested texts. */
  readonly #effects: { areHidden: boolean };
  #position = 0;
  #depth: number;
  #process: ShellProcess;
  /** The here-documents whose text starts at the next line. */
  #hereDocuments: HereDocument[] = [];
  #isPlainList = true;

  constructor(text: string, outer?: ShellParser, offset = 0) {
    this.#text = text;
    this.#offset = offset;
    this.#commands = outer ? outer.#commands : [];
    this.#statements = outer ? outer.#statements : [];
    this.#effects = outer ? outer.#effects : { areHidden: false };
    this.#depth = outer ? outer.#depth : 0;
    this.#process = outer ? { parent: outer.#process } : {};
  }

  parse(): ShellScript {
    this.#readStatements(['']);
    return {
      text: this.#text,
      commands: this.#commands,
      statements: this.#statements,
      isPlainList: this.#isPlainList,
      hasHiddenEffects: this.#effects.areHidden,
    };
  }

  /** Reads statements up to one of the `ends`, which it consumes and returns. "" is the end of the text. */
  #readStatements(ends: readonly string[]): string {
    this.#depth++;
    for (;;) {
      this.#skipLines();
      const end = this.#readEnd(ends) ?? this.#readStatement(ends);
      if (end === undefined) continue;
      if (end === '' && this.#hereDocuments.length > 0) throw new UnreadableCommand();
      this.#depth--;
      return end;
    }
  }

  #readEnd(ends: readonly string[]): string | undefined {
    const next = this.#peek();
    if (next === '' && ends.includes('')) return '';
    if (next === ')' && ends.includes(')')) return this.#skip(/\)/y);
    if (next === ';' && ends.includes(';;') && this.#skip(/;;&?|;&/y)) return ';;';
    return undefined;
  }

  /** Reads commands joined by "&&", "||" and "|". Returns the reserved word that ends the list in their place. */
  #readStatement(ends: readonly string[]): string | undefined {
    const isOutermost = this.#depth === 1;
    const start = this.#position;
    const first = this.#commands.length;
    const ending = this.#readPipeline(ends);
    if (ending !== undefined) return ending;
    while (this.#skip(/&&|\|\|/y)) {
      this.#skipLines();
      this.#readPipeline([]);
    }
    const end = this.#position;
    const isBackground = this.#skip(/&/y) !== '';
    // Without a separator, only a reserved word may follow, as in "if (a) then".
    if (!isBackground) this.#skip(/;(?![;&])/y);
    else {
      this.#isPlainList = false;
      this.#fork(first);
    }
    this.#statements.push({
      start: start + this.#offset,
      end: end + this.#offset,
      isBackground,
      isOutermost,
      commands: this.#commands.slice(first),
    });
    return undefined;
  }

  #readPipeline(ends: readonly string[]): string | undefined {
    let first = this.#commands.length;
    const end = this.#readCommand(ends);
    if (end !== undefined) return end;
    while (this.#skip(/\|(?!\|)&?/y)) {
      this.#fork(first);
      first = this.#commands.length;
      this.#skipLines();
      this.#readCommand([], true);
      this.#fork(first);
    }
    return undefined;
  }

  /** Moves the commands from `first` on into a process of their own. */
  #fork(first: number): void {
    const child: ShellProcess = { parent: this.#process };
    for (let index = first; index < this.#commands.length; index++) {
      const command = this.#commands[index]!;
      if (command.process === this.#process) command.process = child;
    }
  }

  #readCommand(ends: readonly string[], isPiped = false): string | undefined {
    return this.#nest(() => {
      this.#skipBlanks();
      return this.#peek() === '(' ? this.#readBrackets() : this.#readSimpleCommand(ends, isPiped);
    });
  }

  #readBrackets(): undefined {
    this.#isPlainList = false;
    if (this.#skip(/\(\(/y)) this.#readArithmetic();
    else this.#readSubshell();
    this.#readRedirections();
  }

  /** Reads words up to an operator, or what the first word starts if it is reserved. */
  #readSimpleCommand(ends: readonly string[], isPiped: boolean): string | undefined {
    const command: SimpleCommand = {
      words: [],
      assignments: [],
      redirections: [],
      process: this.#process,
    };
    for (let isFirst = true; ; isFirst = false) {
      this.#skipBlanks();
      if (this.#readRedirection(command.redirections)) continue;
      const word = this.#readWord();
      if (!word) {
        if (isFirst) throw new UnreadableCommand();
        break;
      }
      if (isFirst && word.isBare) {
        if (ends.includes(word.value)) return word.value;
        // Behind a pipe, "time" is the program of that name, which has other options.
        const isProgram = isPiped && word.value === 'time';
        if (!isProgram && this.#readReserved(word.value)) return undefined;
      }
      const isAssignment = command.words.length === 0 && assignment.test(word.raw);
      (isAssignment ? command.assignments : command.words).push(word);
    }
    if (this.#peek() === '(') this.#readFunction(command.words.length);
    else this.#commands.push(command);
    return undefined;
  }

  /** Reads what follows a reserved word. Returns false for any other word. */
  #readReserved(word: string): boolean {
    if (closingWords.has(word) || word === 'coproc') throw new UnreadableCommand();
    if (word === '!' || word === 'time') {
      this.#isPlainList = false;
      this.#skip(/[ \t]+-p(?=[ \t])/y);
      this.#readCommand([]);
      return true;
    }
    if (!this.#readCompound(word)) return false;
    this.#isPlainList = false;
    this.#readRedirections();
    return true;
  }

  #readCompound(word: string): boolean {
    switch (word) {
      case '{':
        this.#readStatements(['}']);
        return true;
      case 'if':
        this.#readStatements(['then']);
        while (this.#readStatements(['then', 'elif', 'else', 'fi']) !== 'fi');
        return true;
      case 'while':
      case 'until':
        this.#readStatements(['do']);
        this.#readStatements(['done']);
        return true;
      case 'for':
      case 'select':
        this.#readLoop();
        return true;
      case 'case':
        this.#readCase();
        return true;
      case '[[':
        this.#readTest();
        return true;
      case 'function':
        this.#skipBlanks();
        this.#needWord();
        this.#skip(/[ \t]*\([ \t]*\)/y);
        this.#readFunctionBody();
        return true;
      default:
        return false;
    }
  }

  #readLoop(): void {
    // The loop's variable could be PATH.
    this.#effects.areHidden = true;
    this.#skipBlanks();
    if (this.#skip(/\(\(/y)) this.#readArithmetic();
    else {
      this.#needWord();
      this.#skipLines();
      if (this.#skip(/in(?=[ \t\n;])/y)) {
        do this.#skipBlanks();
        while (this.#readWord());
      }
    }
    this.#skipBlanks();
    this.#skip(/;/y);
    this.#skipLines();
    const { value, isBare } = this.#needWord();
    if (!isBare || (value !== 'do' && value !== '{')) throw new UnreadableCommand();
    this.#readStatements([value === 'do' ? 'done' : '}']);
  }

  #readCase(): void {
    this.#skipBlanks();
    this.#needWord();
    this.#skipLines();
    if (!this.#skip(/in(?=[ \t\n])/y)) throw new UnreadableCommand();
    do {
      this.#skipLines();
      const hasBracket = this.#skip(/\(/y) !== '';
      this.#skipBlanks();
      const pattern = this.#needWord();
      if (!hasBracket && pattern.isBare && pattern.value === 'esac') return;
      this.#skipBlanks();
      while (this.#skip(/\|/y)) {
        this.#skipBlanks();
        this.#needWord();
        this.#skipBlanks();
      }
      if (!this.#skip(/\)/y)) throw new UnreadableCommand();
    } while (this.#readStatements([';;', 'esac']) !== 'esac');
  }

  /** Reads a test in double brackets, where some operators have another meaning. */
  #readTest(): void {
    if (this.#hereDocuments.length > 0) throw new UnreadableCommand();
    for (;;) {
      this.#skip(/(?:[ \t\n]|\\\n)+/y);
      if (this.#isAt(/#|<<|[<>]\(/y)) throw new UnreadableCommand();
      if (this.#skip(/&&|[|()<>]/y)) continue;
      const { value, isBare } = this.#needWord();
      if (evaluatingTest.test(value)) this.#effects.areHidden = true;
      if (isBare && value === ']]') return;
    }
  }

  /** Reads the rest of "name() { … }". */
  #readFunction(wordCount: number): void {
    if (wordCount !== 1 || !this.#skip(/\([ \t]*\)/y)) throw new UnreadableCommand();
    this.#readFunctionBody();
  }

  #readFunctionBody(): void {
    this.#isPlainList = false;
    this.#skipLines();
    const first = this.#commands.length;
    this.#readCommand([]);
    this.#fork(first);
  }

  #readSubshell(): void {
    this.#position++;
    const outer = this.#process;
    this.#process = { parent: outer };
    this.#readStatements([')']);
    this.#process = outer;
  }

  /** Reads a command or process substitution from its opening bracket. */
  #readSubstitution(): void {
    const waiting = this.#hereDocuments;
    this.#hereDocuments = [];
    const start = this.#position;
    const isPlainList = this.#isPlainList;
    this.#readSubshell();
    this.#isPlainList = isPlainList;
    // Shells disagree about where a here-document starts that a substitution leaves open or interrupts.
    const isInterrupted =
      waiting.length > 0 && this.#text.slice(start, this.#position).includes('\n');
    if (this.#hereDocuments.length > 0 || isInterrupted) throw new UnreadableCommand();
    this.#hereDocuments = waiting;
  }

  /** Reads an arithmetic expression after its two opening brackets. */
  #readArithmetic(): void {
    this.#effects.areHidden = true;
    for (let open = 0; open >= 0;) {
      this.#skip(/[^()$`"'\\]+/y);
      const next = this.#take();
      if (next === '(') open++;
      else if (next === ')') open--;
      else if (next === '$') this.#readExpansion(true);
      else if (next === '"') this.#readQuoted();
      else throw new UnreadableCommand();
    }
    // Otherwise these were the brackets of two subshells.
    if (!this.#skip(/\)/y)) throw new UnreadableCommand();
  }

  /** Reads the redirections of a compound command, which count as a command without words. */
  #readRedirections(): void {
    const redirections: Redirection[] = [];
    do this.#skipBlanks();
    while (this.#readRedirection(redirections));
    if (redirections.length === 0) return;
    this.#commands.push({ words: [], assignments: [], redirections, process: this.#process });
  }

  #readRedirection(redirections: Redirection[]): boolean {
    if (!this.#isAt(/(?:\d+|\{\w+\})?[<>](?!\()|&>/y)) return false;
    const descriptor = this.#skip(/\d+|\{\w+\}/y);
    if (descriptor.startsWith('{')) this.#effects.areHidden = true;
    const operator = this.#skip(/<<<|<<-?|&>>?|<[&>]?|>[>&|]?/y);
    this.#skipBlanks();
    const target = this.#needWord();
    const redirection: Redirection = { operator, descriptor, target };
    redirections.push(redirection);
    if (operator === '<<' || operator === '<<-') {
      if (target.dynamic === 'expansion' || target.raw.includes('\n'))
        throw new UnreadableCommand();
      const [delimiter, isQuoted, stripsTabs] = [target.value, !target.isBare, operator === '<<-'];
      this.#hereDocuments.push({ redirection, delimiter, isQuoted, stripsTabs });
    }
    return true;
  }

  #readHereDocuments(): void {
    for (const document of this.#hereDocuments.splice(0)) {
      const start = this.#position;
      const end = this.#skipHereDocument(document);
      const text = this.#text.slice(start, end);
      document.redirection.body = {
        text: document.stripsTabs ? text.replaceAll(/^\t+/gm, '') : text,
        isExpanded: !document.isQuoted && /[$`]/.test(text),
        start: start + this.#offset,
        end: end + this.#offset,
      };
      if (!document.isQuoted) new ShellParser(text, this, start + this.#offset).#readText();
    }
  }

  /** Moves behind a here-document and returns where its last line begins. */
  #skipHereDocument({ delimiter, isQuoted, stripsTabs }: HereDocument): number {
    for (;;) {
      const start = this.#position;
      if (stripsTabs) this.#skip(/\t+/y);
      let line = '';
      let isContinued: boolean;
      do {
        if (this.#position >= this.#text.length && delimiter !== line)
          throw new UnreadableCommand();
        const piece = this.#skip(/[^\n]+/y);
        // A backslash joins two lines, even if the result is the delimiter.
        isContinued = !isQuoted && endsWithEscape(piece);
        if (line.length <= delimiter.length) line += isContinued ? piece.slice(0, -1) : piece;
        this.#skip(/\n/y);
      } while (isContinued);
      if (line === delimiter) return start;
    }
  }

  /** Reads text in which only expansions are special. */
  #readText(): void {
    for (;;) {
      this.#skip(/[^\\$`]+/y);
      if (this.#peek() === '') return;
      const next = this.#take();
      if (next === '\\') this.#take();
      else if (next === '$') this.#readExpansion(true);
      else if (next === '`') this.#readBackquoted();
    }
  }

  #needWord(): Token {
    const word = this.#readWord();
    if (!word) throw new UnreadableCommand();
    return word;
  }

  /** Returns undefined if an operator or the end follows. */
  #readWord(): Token | undefined {
    const start = this.#position;
    let value = '';
    /** The word with a space for each part that is quoted or expanded. */
    let bare = '';
    let isExpanded = false;
    for (;;) {
      const plain = this.#skip(/[^ \t\n;&|()<>'"\\$`]+/y);
      value += plain;
      bare += plain;
      if (this.#skip(/\\\n/y)) continue;
      const part = this.#readPart(bare);
      if (!part) break;
      value += part.value;
      bare += ' ';
      isExpanded ||= part.isExpanded;
    }
    const end = this.#position;
    if (start === end) return undefined;
    // The shell would read an index to its closing bracket, whatever it contains.
    if (indexedName.test(bare) && count(bare, '[') > count(bare, ']'))
      throw new UnreadableCommand();
    return {
      raw: this.#text.slice(start, end),
      value,
      dynamic: isExpanded ? 'expansion' : findPattern(bare),
      start: start + this.#offset,
      end: end + this.#offset,
      isBare: !bare.includes(' '),
    };
  }

  /** Reads a part of a word that is quoted or expanded. `before` is the word up to there. */
  #readPart(before: string): { value: string; isExpanded: boolean } | undefined {
    const start = this.#position;
    const next = this.#peek();
    let isExpanded = true;
    if (next === "'") {
      this.#position++;
      return { value: this.#readTo("'"), isExpanded: false };
    }
    if (next === '\\') {
      this.#position++;
      return { value: this.#take(), isExpanded: false };
    }
    if (next === '"') {
      this.#position++;
      return this.#readQuoted();
    }
    if (next === '$' || next === '`') {
      this.#position++;
      if (next === '`') this.#readBackquoted();
      else isExpanded = this.#readExpansion(false);
    } else if (this.#isAt(/[<>]\(/y)) {
      this.#position++;
      this.#readSubstitution();
    } else if (next === '(' && arrayStart.test(before)) this.#nest(() => this.#readArray());
    else return undefined;
    return { value: this.#text.slice(start, this.#position), isExpanded };
  }

  /** Reads text in double quotes after the opening one. */
  #readQuoted(): { value: string; isExpanded: boolean } {
    let value = '';
    let isExpanded = false;
    for (;;) {
      value += this.#skip(/[^"\\$`]+/y);
      const start = this.#position;
      const next = this.#take();
      if (next === '"') return { value, isExpanded };
      if (next === '\\') {
        const escaped = this.#take();
        if (escaped !== '\n') value += /[$`"\\]/.test(escaped) ? escaped : next + escaped;
        continue;
      }
      if (next === '`') this.#readBackquoted();
      if (next === '`' || this.#readExpansion(true)) isExpanded = true;
      value += this.#text.slice(start, this.#position);
    }
  }

  /** Reads an expansion after its "$". Returns false if that is an ordinary character. */
  #readExpansion(isQuoted: boolean): boolean {
    return this.#nest(() => this.#readExpansionBody(isQuoted));
  }

  #readExpansionBody(isQuoted: boolean): boolean {
    if (this.#isAt(isQuoted ? /\\\n|\[/y : /\\\n|\[|"/y)) throw new UnreadableCommand();
    if (this.#skip(/\(\(/y)) this.#readArithmetic();
    else if (this.#peek() === '(') this.#readSubstitution();
    else if (this.#skip(/\{/y)) this.#readParameter(isQuoted);
    else if (!isQuoted && this.#skip(/'/y)) {
      if (!this.#skip(/(?:[^'\\]|\\[^])*'/y)) throw new UnreadableCommand();
    } else return this.#skip(/\w+|[@*#?!$-]/y) !== '';
    return true;
  }

  /** Reads the expansion of a parameter after "${". */
  #readParameter(isQuoted: boolean): void {
    // Newer shells run "${ ls; }" as a command.
    if (this.#isAt(/[ \t\n|(]/y)) throw new UnreadableCommand();
    if (!this.#isAt(plainParameter)) this.#effects.areHidden = true;
    for (;;) {
      this.#skip(/[^}"'\\$`<>]+/y);
      const next = this.#take();
      if (next === '}') return;
      if (next === '\\') this.#take();
      else if (next === '"') this.#readQuoted();
      else if (next === '$') this.#readExpansion(isQuoted);
      else if (next === '`') this.#readBackquoted();
      else if (next === "'" && !isQuoted) this.#readTo("'");
      else if (next === "'" || this.#peek() === '(') throw new UnreadableCommand();
    }
  }

  #readBackquoted(): void {
    const start = this.#position;
    const text = this.#readTo('`');
    if (text.includes('\\')) throw new UnreadableCommand();
    new ShellParser(text, this, start + this.#offset).#readStatements(['']);
  }

  #readArray(): void {
    if (this.#hereDocuments.length > 0) throw new UnreadableCommand();
    this.#position++;
    do this.#skipLines();
    while (this.#readWord());
    if (!this.#skip(/\)/y)) throw new UnreadableCommand();
  }

  /** Skips what may stand between two words, including a comment. */
  #skipBlanks(): void {
    for (;;) {
      this.#skip(/[ \t]+/y);
      const before = this.#text[this.#position - 1] ?? '';
      if (!this.#skip(/(?:\\\n)+/y)) break;
      // The shell joins what the line break divides, such as the two halves of "<<".
      if (operatorEnd.test(before) && /^[;&|<>(-]$/.test(this.#peek()))
        throw new UnreadableCommand();
    }
    if (this.#peek() === '#') this.#skip(/[^\n]+/y);
  }

  /** Skips blanks, comments and line breaks, and the here-documents that start there. */
  #skipLines(): void {
    this.#skipBlanks();
    while (this.#skip(/\n/y)) {
      this.#readHereDocuments();
      this.#skipBlanks();
    }
  }

  #nest<Result>(read: () => Result): Result {
    if (++this.#depth > maxDepth) throw new UnreadableCommand();
    const result = read();
    this.#depth--;
    return result;
  }

  #readTo(end: string): string {
    const start = this.#position;
    const stop = this.#text.indexOf(end, start);
    if (stop < 0) throw new UnreadableCommand();
    this.#position = stop + 1;
    return this.#text.slice(start, stop);
  }

  #peek(): string {
    return this.#text[this.#position] ?? '';
  }

  #take(): string {
    const next = this.#peek();
    if (next === '') throw new UnreadableCommand();
    this.#position++;
    return next;
  }

  #isAt(pattern: RegExp): boolean {
    pattern.lastIndex = this.#position;
    return pattern.test(this.#text);
  }

  #skip(pattern: RegExp): string {
    pattern.lastIndex = this.#position;
    const text = pattern.exec(this.#text)?.[0] ?? '';
    this.#position += text.length;
    return text;
  }
}

function findPattern(bare: string): ShellWord['dynamic'] {
  const holds = (open: string, close: string): string =>
    bare.slice(bare.indexOf(open) + 1 || bare.length, Math.max(bare.lastIndexOf(close), 0));
  if (/[*?]/.test(bare) || holds('[', ']') || /,|\.\./.test(holds('{', '}'))) return 'pattern';
  // Bash also expands a tilde in arguments that look like assignments.
  return /^(?:[A-Za-z_]\w*\+?=(?:.*:)?)?~/.test(bare) ? 'home' : undefined;
}

function endsWithEscape(line: string): boolean {
  let start = line.length;
  while (line[start - 1] === '\\') start--;
  return (line.length - start) % 2 === 1;
}

function count(text: string, character: string): number {
  return text.split(character).length - 1;
}
