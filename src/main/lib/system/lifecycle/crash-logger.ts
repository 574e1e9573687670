import { createCategoryLogger } from '#main/lib/logging/logger.ts';

type Level = 'info' | 'warn' | 'error';

/** Records events for the crash and health reports, apart from the ordinary log categories. */
export type CrashLogger = Record<Level, (tag: string, message: string, data: object) => void>;

export function getCrashLogger(): CrashLogger {
  const log = createCategoryLogger('Crash');
  const write =
    (level: Level): CrashLogger[Level] =>
    (tag, message, data) =>
      log[level](`${tag} ${message}`, data);
  return { info: write('info'), warn: write('warn'), error: write('error') };
}
