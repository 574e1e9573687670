/** A program and its arguments. */
export type Command = readonly [program: string, ...args: string[]];

/** Tells from a program's output whether the user has locked the screen. */
export interface ScreenLockQuery {
  command: Command;
  locked: RegExp;
}

/**
 * What the shell asks of the operating system. Each system implements it in a folder of its own, and only the code in
 * there may name that system's programs (`npm run check` looks).
 */
export interface NativeSystem {
  /** Returns whether a browser started from here can show windows. */
  hasDisplay: (environment: NodeJS.ProcessEnv) => boolean;
  /** Returns where Chromium-based browsers may be installed, the preferred one first. */
  browsers: (environment: NodeJS.ProcessEnv) => string[];
  /** The drives that may exist. Left out where all are below one root. */
  drives?: readonly string[];
  /** Opens a URL or path with its default application. */
  open: (target: string) => Command;
  /** Reveals a file in the file manager. If the command fails, the shell opens the file's folder. */
  reveal: (file: string) => Command;
  /** The exit codes of `reveal` on success, if it has others than 0. */
  revealExitCodes?: number[];
  /** Keeps the system awake until its input ends. Like `cat`, it repeats what it reads. */
  keepAwake: (id: string, reason: string) => Command;
  /** Left out where the desktop announces the lock. */
  screenLock?: () => ScreenLockQuery;
  /** Returns the address on which the instance with this temporary directory listens for later launches. */
  socketIn: (temporaryDirectory: string) => string;
  /**
   * Keeps all other processes from opening a file until this one ends, however that happens. Returns the file's descriptor,
   * or undefined if another process holds it. Left out where the lock is a link, which a killed owner leaves behind.
   */
  holdFile?: (file: string) => number | undefined;
}
