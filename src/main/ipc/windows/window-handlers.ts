import * as z from 'zod';
import { pageMessages, type PageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  bringToFront,
  markWindowMinimizeRequested,
  windowManager,
} from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import {
  type AuthorizedWindowRoute,
  expectedScopeSchema,
  chatRouteSchema,
  mainWindowRouteSchema,
} from '#shared/desktop-api/window-requests.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { prepareIdentityWindowNavigation } from './identity-navigation.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  messages: Pick<PageMessages, 'sendDeeplinkMessage'>;
  getMainWorkspaceWindow: () => ShellWindow | undefined;
  createMainWindow: () => Promise<ShellWindow>;
  bringToFront: (window: ShellWindow) => void;
  markWindowMinimizeRequested: (window: ShellWindow) => void;
  log: CategoryLogger;
}

const cloudRouteSchema = z.discriminatedUnion('view', [
  z.looseObject({ view: z.literal('cloud-tasks') }),
  z.looseObject({ view: z.literal('cloud-task'), taskId: z.string().min(1) }),
]);

/** Serves the requests with which a page minimises its window and opens something in the main one. */
export function registerWindowHandlers(deps: Deps = createDeps()): void {
  const { ipc, log } = deps;
  // The message waits for a new page, and is dropped if the identity has changed by then.
  const navigate = (window: ShellWindow, route: AuthorizedWindowRoute): void =>
    deps.messages.sendDeeplinkMessage(
      window,
      { channel: 'main-window:navigate', event: route },
      route.identityScope,
    );

  ipc.handle('window:minimize', z.tuple([]), async ({ window, page }) => {
    if (window.isClosed) {
      log.warn('Window minimize requested but no window was found');
      return;
    }
    deps.markWindowMinimizeRequested(window);
    const state = await window.getState();
    const { id, isVisible } = window;
    const isMinimized = state === 'minimized';
    log.info('Window minimize requested', { id, pageId: page.id, isVisible, isMinimized });
    await window.setState('minimized');
  });

  ipc.handle(
    'window:focus-main-window',
    z.tuple([z.optional(mainWindowRouteSchema), expectedScopeSchema]),
    (_from, route, expectedScope) => {
      const isCloudRoute = route?.view === 'cloud-task' || route?.view === 'cloud-tasks';
      if (isCloudRoute && !cloudRouteSchema.safeParse(route).success) return false;
      const authorized = route && prepareIdentityWindowNavigation(route, expectedScope);
      const target = deps.getMainWorkspaceWindow();
      if (!target) return undefined;
      deps.bringToFront(target);
      if (authorized) navigate(target, authorized);
      return undefined;
    },
  );

  ipc.handle(
    'window:open-main-with-chat',
    z.tuple([chatRouteSchema, expectedScopeSchema]),
    async (_from, chat, expectedScope) => {
      const route = prepareIdentityWindowNavigation({ ...chat, view: 'chat' }, expectedScope);
      const target = deps.getMainWorkspaceWindow() ?? (await deps.createMainWindow());
      if (target.isClosed) return;
      deps.bringToFront(target);
      navigate(target, route);
    },
  );
}

function createDeps(): Deps {
  return {
    ipc: desktopApiIpc,
    messages: pageMessages,
    getMainWorkspaceWindow: () => windowManager.getMainWorkspaceWindow(),
    createMainWindow: () => windowManager.createMainWindow(),
    bringToFront,
    markWindowMinimizeRequested,
    log: createCategoryLogger('Window'),
  };
}
