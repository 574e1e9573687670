import { withDeadline } from '#shared/async/deadline.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MacNotifier } from '../../notifications/mac-notifier.ts';

const queryTimeoutMs = 2000;
const allowedStatuses = new Set(['authorized', 'provisional', 'ephemeral']);

/** Returns whether macOS lets the application show a badge. A missing or late answer means no. */
export async function queryMacBadgePermission(
  notifier: Pick<MacNotifier, 'queryAuthorizationStatus'>,
): Promise<boolean> {
  const query = notifier.queryAuthorizationStatus;
  if (!query) return false;
  try {
    const reply = await withDeadline(queryTimeoutMs, () => query());
    return allowedStatuses.has(reply.status) && reply.badgeSetting === 'enabled';
  } catch {
    return false;
  }
}

export interface MacDock {
  setBadge(text: string): void;
  getBadge(): string;
}

interface Deps {
  dock: MacDock | undefined;
  isDebugLogging: boolean;
  log: CategoryLogger;
}

/** Shows the count at the icon in the dock. */
export function applyMacUnreadBadge(
  count: number,
  projectionEnabled: boolean,
  { dock, isDebugLogging, log }: Deps,
): void {
  const text = count > 0 ? String(count) : '';
  dock?.setBadge(text);
  log.info('Dock unread badge applied', {
    count,
    dockAvailable: dock !== undefined,
    projectionEnabled,
  });
  if (!isDebugLogging || !dock) return;
  const shown = dock.getBadge();
  log.debug('Dock unread badge readback', {
    count,
    readbackMatches: shown === text,
    readbackCount: /^\d+$/.test(shown) ? Number(shown) : undefined,
  });
}
