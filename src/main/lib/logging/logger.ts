import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { resolveLocalIdentitySourcePath } from '#main/lib/data/paths/source-directories.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { formatLogEntry, LogLevel, type LogLevelName } from './log-entry.ts';
import { LogFile } from './log-file.ts';
import { removeExpiredLogs } from './log-retention.ts';

export interface LoggerConfig {
  minLevel: LogLevelName;
  maxLogSize: number;
  maxRotatedFiles: number;
  retentionDays: number;
  enableConsole: boolean;
  /** Maps the categories that are also written to a separate file to that file's name. */
  channels: Readonly<Record<string, string>>;
}

interface LoggerOptions {
  userDataDirectory: string;
  environment: NodeJS.ProcessEnv;
  console: Pick<Console, 'log' | 'info' | 'warn' | 'error'>;
  config?: Partial<LoggerConfig>;
}

interface Line {
  level: LogLevelName;
  category: string;
  text: string;
  fromPage: boolean;
}

const defaults = {
  maxLogSize: 10 * 1024 * 1024,
  maxRotatedFiles: 5,
  retentionDays: 7,
  channels: { Migration: 'migration.log', LocalInferenceLlama: 'llama.log' },
} satisfies Partial<LoggerConfig>;

const MAX_SESSION_LOG_WRITE_BYTES = 1024 * 1024;
const maxEarlyLines = 1000;
const cleanupDelay = 30_000;
const millisecondsPerDay = 86_400_000;
/** Engines that run as child processes write their logs to this directory. */
const engineLogDirectory = 'zezezizi';
const consoleMethods = { debug: 'log', info: 'info', warn: 'warn', error: 'error' } as const;

/**
 * Writes the log of this process: one directory per launch, with one file for the main process and one for the
 * pages. Entries are buffered in memory until `init`, so tests and tools that import application code write no
 * files. Logging never throws and never keeps the process alive.
 */
export class Logger {
  readonly #config: LoggerConfig;
  readonly #console: LoggerOptions['console'];
  readonly #logsDirectory: string;
  readonly #sessionId = generateSessionId();
  readonly #files = new Map<string, LogFile>();
  #early: Line[] | undefined = [];
  #sessionDirectory: string | undefined;
  #hasFailed = false;
  #starting: Promise<void> | undefined;

  constructor({ userDataDirectory, environment, console, config }: LoggerOptions) {
    this.#config = {
      minLevel: resolveStartupLogLevel(environment),
      // The terminal stays quiet unless the user sets a log level.
      enableConsole: Boolean(environment.NUVIKWORK_LOG_LEVEL),
      ...defaults,
      ...config,
    };
    this.#console = console;
    this.#logsDirectory = path.join(userDataDirectory, 'logs');
  }

  /** Creates the log directory of this launch and writes the buffered entries. */
  init(): Promise<void> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return this.#starting;
  }

  isDebugEnabled(): boolean {
    return this.#isWritten('debug');
  }

  /** Returns the name of this launch's log directory. */
  getSessionId(): string {
    return this.#sessionId;
  }

  getLogsDirectory(): string {
    return this.#logsDirectory;
  }

  getSessionDirectory(): string {
    if (!this.#sessionDirectory) throw new CodedError('LOGGER_NOT_INITIALIZED');
    return this.#sessionDirectory;
  }

  writeLog(
    level: LogLevelName,
    category: string,
    message: string,
    data?: unknown,
    fromPage = false,
  ): void {
    if (!this.#isWritten(level)) return;
    const timestamp = new Date().toISOString();
    const text = formatLogEntry({ timestamp, level, category, message, data });
    const line = { level, category, text, fromPage };
    if (!this.#early) this.#write(line);
    else if (this.#early.length < maxEarlyLines) this.#early.push(line);
  }

  /** Appends unformatted text to a separate file in this launch's log directory. */
  async appendSessionLogFile(
    pathSegments: readonly string[],
    level: LogLevelName,
    content: string,
  ): Promise<void> {
    const relative = normalizeSessionLogPathSegments(pathSegments);
    if (!this.#isWritten(level)) return;
    if (Buffer.byteLength(content) > MAX_SESSION_LOG_WRITE_BYTES) {
      throw new Error('Session log write exceeds the maximum size');
    }
    await this.init();
    await this.#file(relative).append(content);
  }

  /** Resolves once all entries so far have been written. */
  async flush(): Promise<void> {
    // Two rounds are needed, because an entry reaches its channel's file only after the main file.
    for (let round = 0; round < 2; round += 1) {
      await Promise.all(Array.from(this.#files.values(), (file) => file.idle()));
    }
  }

  async cleanupOldLogs(): Promise<void> {
    await this.init();
    const removed = await removeExpiredLogs(this.#logsDirectory, {
      before: Date.now() - this.#config.retentionDays * millisecondsPerDay,
      currentSession: this.#sessionId,
    });
    if (removed === 0) return;
    const what = '(session dirs + updater day dirs + loose .log files)';
    this.writeLog('info', 'Logger', `Cleaned up ${removed} old log entries ${what}`);
  }

  async #start(): Promise<void> {
    const directory = path.join(this.#logsDirectory, this.#sessionId);
    try {
      await mkdir(path.join(directory, engineLogDirectory), { recursive: true, mode: 0o700 });
      this.#sessionDirectory = directory;
      if (this.#config.enableConsole) {
        this.#console.log(`[Logger] Session started: ${this.#sessionId}`);
        this.#console.log(`[Logger] Logs directory: ${directory}`);
      }
    } catch (error) {
      this.#console.error('Failed to initialize logger:', errorMessage(error));
      throw error;
    } finally {
      const early = this.#early ?? [];
      this.#early = undefined;
      for (const line of early) this.#write(line);
    }
    setTimeout(() => {
      this.cleanupOldLogs().catch((error: unknown) => {
        this.writeLog('warn', 'Logger', 'Failed to remove old logs', error);
      });
    }, cleanupDelay).unref();
  }

  #isWritten(level: LogLevelName): boolean {
    return LogLevel[level] >= LogLevel[this.#config.minLevel];
  }

  #write({ level, category, text, fromPage }: Line): void {
    if (this.#config.enableConsole) this.#console[consoleMethods[level]](text);
    if (!this.#sessionDirectory) return;
    const written = this.#file(fromPage ? 'renderer.log' : 'main.log').append(`${text}\n`);
    const channel = this.#config.channels[category];
    if (channel) void written.then(() => this.#file(channel).append(`${text}\n`));
  }

  #file(relative: string): LogFile {
    const known = this.#files.get(relative);
    if (known) return known;
    const file = new LogFile(path.join(this.getSessionDirectory(), relative), {
      maxSize: this.#config.maxLogSize,
      maxRotated: this.#config.maxRotatedFiles,
      onError: (error) => this.#reportFailure(error),
    });
    this.#files.set(relative, file);
    return file;
  }

  /** Reports only the first failure; on a full disk every later entry would fail too. */
  #reportFailure(error: unknown): void {
    if (!this.#hasFailed) this.#console.error('Failed to write log:', errorMessage(error));
    this.#hasFailed = true;
  }
}

let logger: Logger | undefined;

export function getLogger(): Logger {
  logger ??= new Logger({
    userDataDirectory: resolveLocalIdentitySourcePath(),
    environment: process.env,
    console,
  });
  return logger;
}

/** Creates the logger of one module. The category is written in upper camel case. */
export function createCategoryLogger(category: string): CategoryLogger {
  return {
    debug: (message, data) => getLogger().writeLog('debug', category, message, data),
    info: (message, data) => getLogger().writeLog('info', category, message, data),
    warn: (message, data) => getLogger().writeLog('warn', category, message, data),
    error: (message, data) => getLogger().writeLog('error', category, message, data),
  };
}

export async function flushLogs(): Promise<void> {
  await getLogger().flush();
}

/** Returns an id that sorts by time and is unique among the machine's processes. */
function generateSessionId(): string {
  return `${new Date().toISOString().replace(/[:.]/g, '-')}-${process.pid}`;
}

/** Returns the configured log level. Test deployments default to "debug". */
function resolveStartupLogLevel(environment: NodeJS.ProcessEnv): LogLevelName {
  const named = environment.NUVIKWORK_LOG_LEVEL?.trim().toLowerCase();
  if (named && Object.hasOwn(LogLevel, named)) return named as LogLevelName;
  return environment.DOVRI_ENV === 'test' ? 'debug' : 'info';
}

function normalizeSessionLogPathSegments(segments: readonly string[]): string {
  const isName = (segment: string): boolean =>
    segment !== '' && segment !== '.' && segment !== '..' && !/[/\\\0]/.test(segment);
  if (segments.length === 0 || !segments.every(isName)) {
    throw new CodedError('SESSION_LOG_PATH_INVALID');
  }
  return path.join(...segments);
}
