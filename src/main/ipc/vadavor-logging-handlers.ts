import * as z from 'zod';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLogger } from '#main/lib/logging/logger.ts';
import { type DeskLogEntry, isDeskLogEntry } from '#shared/desktop-api/desk-log-entry.ts';

/** Writes the log lines of workbench kits to the pages' log. */
export function registerVadavorLoggingHandlers(): void {
  const schema = z.tuple([z.custom<DeskLogEntry>(isDeskLogEntry)]);
  desktopApiIpc.on('vadavor:log', schema, (_from, { level, logger, message, fields }) =>
    getLogger().writeLog(level, logger ? `Vadavor:${logger}` : 'Vadavor', message, fields, true),
  );
}
