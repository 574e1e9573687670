import { disposeAll } from '#shared/async/disposable.ts';
import type { ShellWindow, Windows } from '#platform/shell/api.ts';
import type { AuthWindowEvents } from '#shared/auth-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const channel = 'auth:force-logout' satisfies keyof AuthWindowEvents;

/** Sends the notice to every window, each as soon as its page can receive it. Never rejects. */
export async function broadcastForceLogoutNotice(
  prompt: string,
  { windows, log }: { windows: Pick<Windows, 'all'>; log: CategoryLogger },
): Promise<void> {
  const notice = { prompt, timestamp: Date.now() };
  const send = async (window: ShellWindow): Promise<void> => {
    if (!window.isClosed && window.page.isLoading) await untilLoadedOrClosed(window);
    if (!window.isClosed) window.page.send(channel, notice);
  };
  try {
    await Promise.all(windows.all().map(send));
  } catch (error) {
    log.warn('Force logout notice broadcast failed (non-fatal)', { error: errorMessage(error) });
  }
}

function untilLoadedOrClosed(window: ShellWindow): Promise<void> {
  return new Promise((resolve) => {
    const done = (): void => {
      disposeAll(subscriptions);
      resolve();
    };
    const subscriptions = [window.page.onLoaded(done), window.onClosed(done)];
  });
}
