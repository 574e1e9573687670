import type { PageLogEntry } from '#shared/desktop-api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getDesktopApi } from '../desktop/desktop-api.ts';

/** Creates a logger that writes to the renderer log and the console. Never log user content. */
export function createPageLogger(category: string): CategoryLogger {
  const write =
    (level: PageLogEntry['level']) =>
    (message: string, data?: unknown): void => {
      const details = data === undefined ? [] : [data];
      console[level](`[${category}] ${message}`, ...details);
      // A failure to write the log is ignored, because the console already has the entry.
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
