import * as z from 'zod';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { campaignBar } from '#main/lib/home/notices.ts';
import { getOperationalContent } from '#main/lib/home/operational-content.ts';

/** Serves the campaign bar, whose later changes are broadcast. */
export function registerOperationalContentHandlers(): void {
  desktopApiIpc.handle('operation:campaign-bar:get-current', z.tuple([]), () => {
    getOperationalContent();
    return campaignBar.get();
  });
}
