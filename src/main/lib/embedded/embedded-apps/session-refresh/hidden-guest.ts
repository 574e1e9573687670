import { setTimeout as wait } from 'node:timers/promises';
import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Guests } from '#platform/shell/guests/api.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isPageOf } from '../guests/app-guests.ts';

const loadTimeoutMs = 60_000;
/** Sites renew their cookies in requests that follow the first one. */
const settleMs = 3000;

interface Deps {
  host: Page;
  guests: Pick<Guests, 'create'>;
  accounts: IdentityStatusSource;
}

/** Loads the page in a guest that no window shows. It has no bridge. */
export async function loadInHiddenGuest(
  url: string,
  { host, guests, accounts }: Deps,
): Promise<void> {
  if (!isPageOf(url, url)) throw new Error('The page cannot be loaded now');
  const slot = 'embedded-app-session-refresh';
  const options = { host, slot, partition: MAIN_PARTITION, url: 'about:blank' };
  const guest = await guests.create(options);
  const ended = new AbortController();
  // The site would renew the cookies of the former identity after they have been removed.
  const stopFollowing = onIdentityChanged(accounts, () => ended.abort());
  const signal = AbortSignal.any([ended.signal, AbortSignal.timeout(loadTimeoutMs)]);
  const close = (): void => void guest.close();
  signal.addEventListener('abort', close);
  try {
    await guest.load(url, { mayUseLoopback: isLoopbackHost(new URL(url).hostname) });
    await wait(settleMs, undefined, { signal });
  } finally {
    stopFollowing();
    signal.removeEventListener('abort', close);
    await guest.close();
  }
}
