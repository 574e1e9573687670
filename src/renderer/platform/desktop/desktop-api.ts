import type { DesktopApi } from '../../../page-bridge/desktop-api.ts';

/**
 * Returns the page's desktop API. Members may be missing in tests or with an older shell, so call them as
 * `getDesktopApi().openExternal?.(url)`.
 */
export function getDesktopApi(): Partial<DesktopApi> {
  return window.desktopApi ?? {};
}
