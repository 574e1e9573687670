/** "git-bash" is the shell on Windows, where commands may end their lines with a carriage return. */
export type ShellKind = 'posix' | 'git-bash';

export interface ShellWord {
  /** The word as it was written. */
  raw: string;
  /** The word after quote removal. Expansions stay as they were written. */
  value: string;
  /** Present if the shell replaces the value: a variable or substitution, a wildcard or list, a leading tilde. */
  dynamic?: 'expansion' | 'pattern' | 'home';
  /** Where the word lies in the text of the script. */
  start: number;
  end: number;
}

export interface Redirection {
  operator: string;
  /** The file descriptor in front of the operator, or "". */
  descriptor: string;
  target: ShellWord;
  /** What a here-document passes on, and where it lies in the text of the script. */
  body?: { text: string; isExpanded: boolean; start: number; end: number };
}

/** A process of the shell. What it changes, such as its working directory, does not reach its parent. */
export interface ShellProcess {
  parent?: ShellProcess;
}

/** A call of a program, a function or a builtin. Without words, it only assigns or redirects. */
export interface SimpleCommand {
  words: ShellWord[];
  /** The assignments in front of the program, such as "A=1". */
  assignments: ShellWord[];
  redirections: Redirection[];
  process: ShellProcess;
}

/** Commands that the shell starts together: pipelines joined by "&&" and "||". */
export interface Statement {
  start: number;
  /** The position after the last character, which is that of the "&" in the background. */
  end: number;
  isBackground: boolean;
  /** False within a compound command or a substitution. */
  isOutermost: boolean;
  commands: readonly SimpleCommand[];
}

export interface ShellScript {
  text: string;
  /** Every simple command, in the order in which the shell starts them. */
  commands: readonly SimpleCommand[];
  statements: readonly Statement[];
  /** True if the script is nothing but simple commands joined by ";", "&&", "||", "|" and line breaks. */
  isPlainList: boolean;
  /**
   * True if the shell may assign variables or run quoted text, although no command says so. Loops, arithmetic and some
   * tests and expansions can.
   */
  hasHiddenEffects: boolean;
}
