import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { formatLogEntry } from './log-entry.ts';
import { Logger, type LoggerConfig } from './logger.ts';

function openLogger(config: Partial<LoggerConfig> = {}, environment: NodeJS.ProcessEnv = {}) {
  const userDataDirectory = temporaryDirectory();
  const print = () => vi.fn<(...what: unknown[]) => void>();
  const console = { log: print(), info: print(), warn: print(), error: print() };
  const logger = new Logger({ userDataDirectory, environment, console, config });
  const read = (file: string) =>
    readFileSync(path.join(logger.getSessionDirectory(), file), 'utf8');
  return { logger, console, read };
}

const messages = (text: string) => text.match(/\w+(?=\n)/g);

it('buffers entries until init, then writes them in order', async () => {
  const { logger, console, read } = openLogger();
  logger.writeLog('info', 'Start', 'first');
  logger.writeLog('debug', 'Start', 'unwanted');
  expect(existsSync(logger.getLogsDirectory())).toBe(false);
  expect(console.info).not.toHaveBeenCalled();

  await Promise.all([logger.init(), logger.init()]);
  logger.writeLog('warn', 'Migration', 'second');
  logger.writeLog('error', 'Start', 'third');
  logger.writeLog('info', 'Page', 'elsewhere', undefined, true);
  logger.writeLog('info', 'Migration', 'fourth');
  await logger.flush();
  expect(messages(read('main.log'))).toEqual(['first', 'second', 'third', 'fourth']);
  expect(messages(read('migration.log'))).toEqual(['second', 'fourth']);
  expect(messages(read('renderer.log'))).toEqual(['elsewhere']);
  expect(console.error).not.toHaveBeenCalled();
});

it('logs to the terminal only on request', async () => {
  const { logger, console } = openLogger({}, { NUVIKWORK_LOG_LEVEL: 'warn' });
  await logger.init();
  logger.writeLog('info', 'Start', 'first');
  logger.writeLog('error', 'Start', 'second');
  expect([console.info, console.error].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
});

it('takes its level from the environment', () => {
  const isDebug = (environment: NodeJS.ProcessEnv) =>
    openLogger({}, environment).logger.isDebugEnabled();
  expect(isDebug({})).toBe(false);
  expect(isDebug({ NUVIKWORK_LOG_LEVEL: 'Debug' })).toBe(true);
  expect(isDebug({ DOVRI_ENV: 'test' })).toBe(true);
  expect(isDebug({ DOVRI_ENV: 'test', NUVIKWORK_LOG_LEVEL: 'warn' })).toBe(false);
});

it('rotates full files and keeps the newest copies', async () => {
  const { logger, read } = openLogger({ maxLogSize: 10, maxRotatedFiles: 2 });
  const append = (text: string) => logger.appendSessionLogFile(['engine', 'out.log'], 'info', text);
  await Promise.all(['1111', '222222', '3', '44444444444444', '5', '6'].map(append));
  await append('7777777777');
  const directory = path.join(logger.getSessionDirectory(), 'engine');
  expect(readdirSync(directory).toSorted()).toEqual(['out.1.log', 'out.2.log', 'out.log']);
  expect(read('engine/out.log')).toBe('7777777777');
  expect(read('engine/out.1.log')).toBe('56');
  expect(read('engine/out.2.log')).toBe('44444444444444');
});

it('refuses raw text that leads out of its directory or is too long', async () => {
  const { logger } = openLogger();
  for (const segments of [[], ['..', 'x'], ['a/../../x'], ['']]) {
    await expect(logger.appendSessionLogFile(segments, 'info', 'x')).rejects.toThrow(
      'SESSION_LOG_PATH_INVALID',
    );
  }
  await expect(logger.appendSessionLogFile(['a.log'], 'info', 'é'.repeat(600_000))).rejects.toThrow(
    'Session log write exceeds the maximum size',
  );
});

it('removes what is older than the retention and nothing else', async () => {
  const { logger } = openLogger({ retentionDays: 1 });
  await logger.init();
  const logs = logger.getLogsDirectory();
  const old = ['session', 'updater', 'updater/day', 'claude', '.hidden', 'devizovev'];
  for (const name of old) mkdirSync(path.join(logs, name));
  for (const name of ['loose.LOG', 'notes.txt']) writeFileSync(path.join(logs, name), '');
  mkdirSync(path.join(logs, 'recent'));
  const longAgo = new Date(Date.now() - 2 * 86_400_000);
  const aged = [...old, 'loose.LOG', 'notes.txt', logger.getSessionId()];
  for (const name of aged) utimesSync(path.join(logs, name), longAgo, longAgo);

  await logger.cleanupOldLogs();
  const left = ['.hidden', logger.getSessionId(), 'claude', 'notes.txt', 'recent', 'updater'];
  expect(readdirSync(logs).toSorted()).toEqual(left.toSorted());
  expect(readdirSync(path.join(logs, 'updater'))).toEqual([]);
});

describe('the data of an entry', () => {
  const dataOf = (data: unknown): unknown => {
    const entry = {
      timestamp: 'now',
      level: 'info',
      category: 'Test',
      message: 'two\nlines',
    } as const;
    const line = formatLogEntry({ ...entry, data });
    expect(line).not.toContain('\n');
    return JSON.parse(line.slice('now [INFO] [Test] two\\nlines '.length));
  };

  it('keeps the fields of an error', () => {
    const error = Object.assign(new Error('no', { cause: new TypeError('why') }), {
      code: 'E',
      extra: 1,
    });
    expect(dataOf({ error })).toMatchObject({
      error: { name: 'Error', message: 'no', code: 'E', extra: 1, cause: 'TypeError: why' },
    });
  });

  it.each([
    ['A'.repeat(199), false],
    ['A'.repeat(201), true],
    [`data:${' '.repeat(295)}`, true],
    ['plain words '.repeat(30), false],
  ])('cuts payloads, not texts (%#)', (text, isCut) => {
    expect(dataOf(text)).toBe(isCut ? `[base64 truncated, length=${text.length}]` : text);
  });

  it('never fails', () => {
    const cycle: Record<string, unknown> = { big: 1n };
    cycle.self = cycle;
    expect(dataOf(cycle)).toContain('[Circular');
  });
});
