import type { DesktopApi } from '../../../page-bridge/desktop-api.ts';

/**
 * What the desktop does for this page. Any member may be missing: in tests, and where the shell is older
 * than the page. So a call is written `getDesktopApi().openExternal?.(url)`.
 */
export function getDesktopApi(): Partial<DesktopApi> {
  return window.desktopApi ?? {};
}
