import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  getThemeAppearance,
  parseThemeAppearancePatch,
  type ThemeAppearanceService,
} from '#main/lib/desktop/theme-appearance.ts';
import { THEME_APPEARANCE_IPC, type ThemeAppearance } from '#shared/desktop-api/system-requests.ts';

/** Serves the stored appearance and tells every window when it changes. */
export function registerThemeHandlers(
  service: ThemeAppearanceService = getThemeAppearance(),
  ipc: Pick<DesktopApiIpc, 'handle' | 'broadcast'> = desktopApiIpc,
): void {
  const noArguments = z.tuple([]);
  // The main process does not know the system's theme, but every page does, and hears of its changes.
  ipc.handle('theme:get-os-prefers-dark', noArguments, async ({ page }) =>
    Boolean(await page.evaluate("matchMedia('(prefers-color-scheme: dark)').matches")),
  );
  const denied = 'Theme appearance access denied';
  ipc.handle(THEME_APPEARANCE_IPC.get, noArguments, () => service.get(), denied);
  ipc.handle(
    THEME_APPEARANCE_IPC.update,
    z.tuple([z.custom<ThemeAppearance>()]),
    (_from, patch) => service.update(parseThemeAppearancePatch(patch)),
    denied,
  );
  service.onChanged((appearance) => ipc.broadcast(THEME_APPEARANCE_IPC.changed, appearance));
}
