import { appendFile } from 'node:fs/promises';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Returns a logger that also appends its entries to a private file, one JSON record per line. */
export function withDebugFile(log: CategoryLogger, file: string): CategoryLogger {
  let writing = Promise.resolve();
  const write = (level: keyof CategoryLogger) => (message: string, data?: unknown) => {
    log[level](message, data);
    const entry = { time: new Date().toISOString(), level, message, data };
    writing = writing
      .then(() => appendFile(file, `${JSON.stringify(entry)}\n`, { mode: 0o600 }))
      .catch((error: unknown) =>
        log.warn('Failed to write the debug file', { code: errorCode(error) }),
      );
  };
  return { debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') };
}
