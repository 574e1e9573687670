import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Logs to standard error, because standard output carries the worker's messages. */
export function createStderrLogger(
  category: string,
  write: (line: string) => void = (line) => void process.stderr.write(line),
): CategoryLogger {
  const log = (level: keyof CategoryLogger) => (message: string, data?: unknown) => {
    const details = data instanceof Error ? { error: errorMessage(data) } : data;
    const suffix = details === undefined ? '' : ` ${JSON.stringify(details)}`;
    write(`[${category}] ${level}: ${message}${suffix}\n`);
  };
  return { debug: log('debug'), info: log('info'), warn: log('warn'), error: log('error') };
}
