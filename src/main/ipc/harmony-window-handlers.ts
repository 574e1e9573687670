import * as z from 'zod';
import type { getHarmonyDesktop } from '#main/lib/desktop/harmony/harmony-desktop.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  CAPTION_HEADER,
  captionHeaderSchema,
  LOWER_HALF_SPLIT_IPC,
} from '#shared/desktop-api/lower-half-split.ts';

type HarmonyWindows = Pick<ReturnType<typeof getHarmonyDesktop>, 'captions' | 'split'>;

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle' | 'on'>;
  getWindows: () => Promise<HarmonyWindows>;
}

const noArguments = z.tuple([]);
const oneTarget = z.tuple([z.unknown()]);

/** Serves the second window on foldable devices and the window buttons inside pages, both on HarmonyOS. */
export function registerHarmonyWindowHandlers(deps: Deps = createDeps()): void {
  const { ipc, getWindows } = deps;
  ipc.handle(LOWER_HALF_SPLIT_IPC.enter, oneTarget, async ({ page }, target) =>
    (await getWindows()).split.enter(target, page.id),
  );
  ipc.handle(LOWER_HALF_SPLIT_IPC.updateTarget, oneTarget, async ({ page }, target) =>
    (await getWindows()).split.updateTarget(target, page.id),
  );
  ipc.handle(LOWER_HALF_SPLIT_IPC.requestExit, noArguments, async ({ page }) =>
    (await getWindows()).split.requestExit(page.id),
  );
  ipc.handle(LOWER_HALF_SPLIT_IPC.getState, noArguments, async () =>
    (await getWindows()).split.getState(),
  );
  ipc.handle(LOWER_HALF_SPLIT_IPC.getTarget, noArguments, async ({ page }) =>
    (await getWindows()).split.getTarget(page.id),
  );
  ipc.on(CAPTION_HEADER, z.tuple([captionHeaderSchema]), ({ window }, header) => {
    void getWindows().then(({ captions }) => {
      if (header.width === 0) captions.repeatWidth(window);
      captions.setHarmonyCaptionTheme(window, header.isDark);
      captions.setHarmonyCaptionHeight(window, header.height);
    });
  });
}

function createDeps(): Deps {
  return { ipc: desktopApiIpc, getWindows: loadWindows };
}

async function loadWindows(): Promise<HarmonyWindows> {
  const { getHarmonyDesktop } = await import('#main/lib/desktop/harmony/harmony-desktop.ts');
  const desktop = getHarmonyDesktop();
  desktop.browserTabs.move = async ({ cloudSource, subChatId }, from, to) => {
    const session = cloudSource ? { cloudSource } : subChatId && { subChatId };
    if (!session) return { ok: true };
    const [{ getInAppBrowser }, { transferInAppBrowserSession }, { windowManager }] =
      await Promise.all([
        import('#main/lib/in-app-browser/start.ts'),
        import('#main/lib/in-app-browser/browser-operations.ts'),
        import('#main/lib/desktop/window-manager.ts'),
      ]);
    const target = windowManager.findByWebContentsId(to.page.id);
    if (!target) return { ok: false, error: 'No browser host window exists' };
    return transferInAppBrowserSession(getInAppBrowser(), session, from.id, target);
  };
  return desktop;
}
