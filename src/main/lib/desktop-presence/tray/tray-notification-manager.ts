import * as z from 'zod';
import type { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { ShellWindow, TrayItem } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  ipc: Pick<typeof desktopApiIpc, 'on'>;
  clearBadge: (window: ShellWindow | undefined) => void;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

interface Shown {
  tray: Pick<TrayItem, 'update'>;
  originalIcon: Uint8Array;
  getMainWindow: () => ShellWindow | undefined;
}

/** Resets the unread marks of the tray icon and the main window. */
export class TrayNotificationManager {
  readonly #deps: Deps;
  #shown: Shown | undefined;
  #unsubscribe: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  init(tray: Shown['tray'], originalIcon: Uint8Array, getMainWindow: Shown['getMainWindow']): void {
    this.#unsubscribe?.();
    this.#shown = { tray, originalIcon, getMainWindow };
    // The page has counted the unread tasks by now, so the badge stays.
    this.#restoreIcon();
    // Older pages still send this. The icon keeps its image.
    this.#unsubscribe = this.#deps.ipc.on(
      'tray:update-unseen-tasks',
      z.tuple([z.unknown()]),
      () => {},
    );
  }

  clearUnseenTasks(): void {
    this.#restoreIcon();
    this.#deps.clearBadge(this.#shown?.getMainWindow());
  }

  onTrayClick(): void {}

  dispose(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    this.#shown = undefined;
  }

  #restoreIcon(): void {
    if (!this.#shown) return;
    const { tray, originalIcon: icon } = this.#shown;
    this.#attempt('Failed to restore tray icon', () => tray.update({ icon }));
    if (this.#deps.platform === 'darwin') {
      this.#attempt('Failed to clear tray unread title', () => tray.update({ title: '' }));
    }
  }

  #attempt(failure: string, action: () => void): void {
    try {
      action();
    } catch (error) {
      this.#deps.log.warn(failure, { error: errorMessage(error) });
    }
  }
}
