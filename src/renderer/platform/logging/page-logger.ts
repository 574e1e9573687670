import type { PageLogEntry } from '#shared/desktop-api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getDesktopApi } from '../desktop/desktop-api.ts';

/** Writes to the log of the pages and to the console of this one. Never pass what people wrote. */
export function createPageLogger(category: string): CategoryLogger {
  const write =
    (level: PageLogEntry['level']) =>
    (message: string, data?: unknown): void => {
      const details = data === undefined ? [] : [data];
      console[level](`[${category}] ${message}`, ...details);
      // A log that cannot be written has nowhere else to be reported: the console has the entry.
      getDesktopApi()
        .writeLog?.({ level, category, message, data })
        .catch(() => {});
    };
  return {
    debug: write('debug'),
    info: write('info'),
    warn: write('warn'),
    error: write('error'),
  };
}
