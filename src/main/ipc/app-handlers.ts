import * as z from 'zod';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { PhysicalKeyboard } from '#main/lib/desktop/physical-keyboard.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { callArkTSFunction } from '#main/lib/system/platform/arkts-bridge.ts';
import { pendingOrganizationTargetSchema } from '#shared/in-app-browser/pending-organization.ts';

const noArguments = z.tuple([]);

const pageLogEntrySchema = z.object({
  level: z.enum(['debug', 'info', 'warn', 'error']),
  category: z.string(),
  message: z.string(),
  data: z.unknown(),
});

/** Serves external links, deep link readiness, the keyboard probe and the pages' log. */
export function registerAppHandlers(): void {
  desktopApiIpc.handle('shell:open-external', z.tuple([z.string()]), async (_from, url) =>
    deepLinks.isOwn(url)
      ? deepLinks.handleDeepLink(url)
      : (await loadLinkOpener()).openResolvedExternal(url),
  );
  desktopApiIpc.handle(
    'shell:open-external-with-pending-org',
    z.tuple([z.string(), pendingOrganizationTargetSchema]),
    async (_from, url, expected) =>
      (await loadLinkOpener()).openExternalWithPendingOrg(url, expected),
  );
  desktopApiIpc.handle('deeplink:renderer-ready', noArguments, (from) =>
    pageMessages.markReady(from),
  );
  desktopApiIpc.handle('deeplink:renderer-not-ready', noArguments, (from) =>
    pageMessages.markNotReady(from),
  );
  const keyboard = new PhysicalKeyboard({
    platform: process.platform,
    callArkTSFunction,
    broadcastKeyboardChange: (attached) =>
      desktopApiIpc.broadcast('keyboard:changed', { attached }),
    log: createCategoryLogger('Keyboard'),
  });
  desktopApiIpc.handle('keyboard:is-attached', noArguments, () =>
    keyboard.hasPhysicalKeyboardAttached(),
  );
  desktopApiIpc.handle('log:write', z.tuple([pageLogEntrySchema]), (_from, entry) =>
    getLogger().writeLog(entry.level, entry.category, entry.message, entry.data, true),
  );
}

/** Links need the accounts, which the first window must not wait for. */
async function loadLinkOpener() {
  const { getExternalLinkOpener } = await import('#main/lib/in-app-browser/links/open-external.ts');
  return getExternalLinkOpener();
}
