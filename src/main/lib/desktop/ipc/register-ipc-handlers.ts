import * as z from 'zod';
import { registerBroadcasterIpcHandlers } from '#main/lib/chat-sessions/fan-out/identity-completions.ts';
import { deepLinks } from '../deep-links/deep-links.ts';
import { pageMessages } from '../deep-links/page-messages.ts';
import { getShell } from '../shell.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { desktopApiIpc } from './desktop-api-ipc.ts';

const log = createCategoryLogger('DesktopApi');

/** Each area of `desktopApi` and who answers it. */
const registrations = {
  links: registerLinkHandlers,
  logs: registerLogHandlers,
  completions: registerBroadcasterIpcHandlers,
};

/** Called once, before pages load. An area that fails takes only its own members with it. */
export function registerIpcHandlers(): void {
  for (const [area, register] of Object.entries(registrations)) {
    try {
      register();
    } catch (error) {
      log.error('Desktop API handlers are missing', { area, error: errorMessage(error) });
    }
  }
}

function registerLinkHandlers(): void {
  const none = z.tuple([]);
  desktopApiIpc.handle('shell:open-external', z.tuple([z.string()]), (_from, url) =>
    deepLinks.isOwn(url) ? deepLinks.handleDeepLink(url) : getShell().app.openExternal(url),
  );
  desktopApiIpc.handle('deeplink:renderer-ready', none, (from) => pageMessages.markReady(from));
  desktopApiIpc.handle('deeplink:renderer-not-ready', none, (from) =>
    pageMessages.markNotReady(from),
  );
}

function registerLogHandlers(): void {
  const entry = z.object({
    level: z.enum(['debug', 'info', 'warn', 'error']),
    category: z.string(),
    message: z.string(),
    data: z.unknown(),
  });
  desktopApiIpc.handle('log:write', z.tuple([entry]), (_from, { level, category, message, data }) =>
    getLogger().writeLog(level, category, message, data, true),
  );
}
