import * as z from 'zod';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getLogger } from '#main/lib/logging/logger.ts';

const noArguments = z.tuple([]);

const pageLogEntrySchema = z.object({
  level: z.enum(['debug', 'info', 'warn', 'error']),
  category: z.string(),
  message: z.string(),
  data: z.unknown(),
});

/** Serves external links, deep link readiness and the pages' log. */
export function registerAppHandlers(): void {
  desktopApiIpc.handle('shell:open-external', z.tuple([z.string()]), (_from, url) =>
    deepLinks.isOwn(url) ? deepLinks.handleDeepLink(url) : getShell().app.openExternal(url),
  );
  desktopApiIpc.handle('deeplink:renderer-ready', noArguments, (from) =>
    pageMessages.markReady(from),
  );
  desktopApiIpc.handle('deeplink:renderer-not-ready', noArguments, (from) =>
    pageMessages.markNotReady(from),
  );
  desktopApiIpc.handle('log:write', z.tuple([pageLogEntrySchema]), (_from, entry) =>
    getLogger().writeLog(entry.level, entry.category, entry.message, entry.data, true),
  );
}
