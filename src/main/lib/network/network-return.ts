import { networkInterfaces } from 'node:os';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

const intervalMs = 5000;
const returned = new Emitter();

/** Fires when open connections may have died unnoticed, for example during a sleep of the computer. */
export const onNetworkReturned = returned.on;
export const announceNetworkReturn = (): void => returned.emit();
export const hasNetworkFollowers = (): boolean => returned.hasListeners;

interface Deps {
  /** Returns whether a change matters at present. Otherwise the addresses are not read. */
  isNeeded: () => boolean;
  onReturn: () => void;
  readAddresses?: () => string;
}

/** Calls `onReturn` when the computer's addresses change, for example because the network is back. */
export function watchNetworkReturn({
  isNeeded,
  onReturn,
  readAddresses = listAddresses,
}: Deps): Dispose {
  let known = isNeeded() ? readAddresses() : undefined;
  const check = (): void => {
    const before = known;
    known = isNeeded() ? readAddresses() : undefined;
    if (before !== undefined && known && known !== before) onReturn();
  };
  const timer = setInterval(check, intervalMs).unref();
  return () => clearInterval(timer);
}

function listAddresses(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((entries = []) =>
    entries.filter(({ internal }) => !internal).map(({ address }) => address),
  );
  return addresses.toSorted().join();
}
