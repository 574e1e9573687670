import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDynamicEmbeddedAppState } from '#main/lib/remote-config/client-config/adapters/embedded-apps.ts';

export interface OnlineTarget {
  route: string;
  url: string;
}

/** Returns the online page with the given path: the profile's page about usage, or that of an embedded application. */
export function resolveEmbeddedAppOnlineTargetByPath(
  path: string,
  targets: readonly OnlineTarget[] = listOnlineTargets(),
): OnlineTarget | null {
  const wanted = normalizePath(path);
  const found = targets.find(({ url }) => {
    const pathname = URL.parse(url)?.pathname;
    return pathname !== undefined && normalizePath(pathname) === wanted;
  });
  return found ?? null;
}

function listOnlineTargets(): OnlineTarget[] {
  const usage = AppProfile.creditUsage.resolve();
  const apps = Object.values(getDynamicEmbeddedAppState().configs);
  return [
    ...('url' in usage ? [{ route: '', url: usage.url }] : []),
    ...apps.flatMap(({ route, web }) => (web.kind === 'online' ? [{ route, url: web.url }] : [])),
  ];
}

function normalizePath(path: string): string {
  return `/${path.split('/').filter(Boolean).join('/')}`;
}
