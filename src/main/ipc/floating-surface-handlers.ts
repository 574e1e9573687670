import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { FloatingSurfaceOwner } from '#main/lib/desktop/floating-surfaces/floating-surface-owner.ts';
import { unavailable } from '#main/lib/desktop/floating-surfaces/surface-records.ts';
import { createUiProvider, readCapabilityRequest } from './ui-provider.ts';

let getOwner: () => FloatingSurfaceOwner | undefined = () => undefined;

/** Called by the host of installed applications, which opens the surfaces' windows. */
export function provideFloatingSurfaceOwner(read: typeof getOwner): void {
  getOwner = read;
}

/** Lets the page of a floating surface control its own window. */
export function registerFloatingSurfaceHandlers(
  ipc: Pick<DesktopApiIpc, 'handle'> = desktopApiIpc,
): void {
  ipc.handle('floating-surface:invoke', z.tuple([z.unknown()]), async ({ page }, value) => {
    const { operation, payload } = readCapabilityRequest(value);
    const owner = getOwner();
    if (!owner) throw unavailable();
    const { surface } = createUiProvider(owner, page).ui;
    return surface[operation](payload as never);
  });
}
