import * as z from 'zod';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';

/** Tells pages whether the background work that needs a signed-in user may start. */
export function registerStartupAuthorizationHandlers(): void {
  desktopApiIpc.handle('startup-authorization:is-satisfied', z.tuple([]), async () =>
    // Loaded on demand, so that the window does not wait for the account code.
    (await import('#main/auth/startup-authorization.ts')).isStartupAuthorizationSatisfied(),
  );
}
