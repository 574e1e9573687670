import type { PageShell } from '#platform/shell/api.ts';
import { desktopApiEvents, desktopApiRequests, type DesktopApi } from '#shared/desktop-api.ts';

declare global {
  interface Window {
    /** Absent in frames and in documents that are not the application's own. */
    readonly desktopApi?: DesktopApi;
  }
}

export function createDesktopApi(shell: PageShell): DesktopApi {
  const api: Record<string, unknown> = {};
  for (const [member, channel] of Object.entries(desktopApiRequests)) {
    api[member] = (...args: unknown[]) => shell.invoke(channel, ...args);
  }
  for (const [member, channel] of Object.entries(desktopApiEvents)) {
    api[member] = (listener: (event: unknown) => void) => shell.on(channel, listener);
  }
  return Object.freeze(api) as DesktopApi;
}
