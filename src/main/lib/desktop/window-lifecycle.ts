import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Stops the tasks that cannot continue without the page that started them. */
export interface AttachedTasks {
  abortAttachedTasksForWindow(pageId: number): Promise<void>;
}

interface Navigation {
  isMainFrame: boolean;
  isInPlace: boolean;
  isPreviewWindow: boolean;
  hasPendingRendererRecoveryNavigation: boolean;
}

interface Deps {
  abortAttachedTasks: (pageId: number) => Promise<void>;
  isAppQuitting: () => boolean;
  log: CategoryLogger;
}

function shouldAbortAttachedTasksOnNavigation(navigation: Navigation) {
  const keep = <Reason extends string>(reason: Reason) => ({ shouldAbort: false, reason });
  if (!navigation.isMainFrame) return keep('subframe_navigation');
  if (navigation.isPreviewWindow) return keep('preview_window');
  if (navigation.isInPlace) return keep('in_place_navigation');
  if (navigation.hasPendingRendererRecoveryNavigation) return keep('renderer_recovery_navigation');
  return { shouldAbort: true, reason: 'main_frame_navigation' as const };
}

/** Aborts the tasks attached to the window's page when it navigates away or the window closes. */
export function watchWindowLifecycle(window: ShellWindow, deps: Deps): void {
  const { log } = deps;
  const { page } = window;
  const ids = { windowId: window.id, webContentsId: page.id };
  const isPreviewWindow = window.role === 'preview';
  let hasPendingRendererRecoveryNavigation = false;
  const abort = (failureMessage: string): void => {
    deps.abortAttachedTasks(page.id).catch((error: unknown) => {
      log.error(failureMessage, { ...ids, error: errorMessage(error) });
    });
  };

  page.onCrashed(() => {
    hasPendingRendererRecoveryNavigation = true;
    log.error('The page has crashed', ids);
  });
  page.onNavigated(() => {
    const { shouldAbort, reason } = shouldAbortAttachedTasksOnNavigation({
      isMainFrame: true,
      isInPlace: false,
      isPreviewWindow,
      hasPendingRendererRecoveryNavigation,
    });
    if (reason === 'renderer_recovery_navigation') hasPendingRendererRecoveryNavigation = false;
    // The query and the fragment may hold user data.
    const data = { ...ids, url: page.address.replace(/[?#].*/s, ''), reason };
    if (!shouldAbort) {
      log.debug('Page navigation ignored for attached task abort', data);
      return;
    }
    log.warn('[AGENT-INTERRUPT-DEBUG] did-start-navigation fired', data);
    log.info('Page navigation detected, aborting attached tasks', data);
    abort('Failed to abort tasks on navigation');
  });
  window.onClosed(() => {
    const isPopWindow = window.role === 'pop';
    const isAppQuitting = deps.isAppQuitting();
    log.info('Window closed', { ...ids, isPreviewWindow, isPopWindow, isAppQuitting });
    if (!isPreviewWindow) abort('Failed to abort tasks on window close');
  });
}
