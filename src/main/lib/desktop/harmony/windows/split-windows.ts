import { disposeAll } from '#shared/async/disposable.ts';
import type { Bounds, ShellWindow, WindowState } from '#platform/shell/api.ts';

export const READY_TIMEOUT_MS = 15_000;

export interface SplitWindow extends Pick<
  ShellWindow,
  | 'id'
  | 'role'
  | 'isClosed'
  | 'getBounds'
  | 'setBounds'
  | 'getState'
  | 'setState'
  | 'close'
  | 'onClosed'
> {
  page: Pick<ShellWindow['page'], 'id' | 'isLoading' | 'send' | 'onLoaded'>;
}

export interface SavedWindowState {
  bounds: Bounds;
  state: WindowState;
}

export async function readWindowState(window: SplitWindow): Promise<SavedWindowState> {
  return { bounds: await window.getBounds(), state: await window.getState() };
}

/** Waits until the window can be shown. Throws if it closes first or takes too long. */
export async function waitWindowReady(
  window: Pick<SplitWindow, 'isClosed' | 'onClosed' | 'page'>,
): Promise<void> {
  if (window.isClosed) throw new Error('lower-window-closed');
  if (!window.page.isLoading) return;
  await new Promise<void>((resolve, reject) => {
    const finish = (error?: string): void => {
      clearTimeout(timer);
      disposeAll(disposals);
      if (error) reject(new Error(error));
      else resolve();
    };
    const disposals = [
      window.page.onLoaded(() => finish()),
      window.onClosed(() => finish('lower-window-closed')),
    ];
    const timer = setTimeout(() => finish('lower-window-ready-timeout'), READY_TIMEOUT_MS);
  });
}

export async function restoreWindowState(
  window: SplitWindow,
  { bounds, state }: SavedWindowState,
): Promise<void> {
  if (window.isClosed) return;
  await window.setBounds(bounds);
  if (state !== 'normal') await window.setState(state);
}
