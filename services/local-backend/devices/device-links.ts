import type { ConnectionView } from '#shared/device-sync/gateway-frames.ts';
import type { Device } from './device-store.ts';

/** The connections between the user's computers, each of which allows one to control another. */
export class DeviceLinks {
  readonly #announce: (identityId: string, link: ConnectionView) => void;
  /** By identity, controller and target. */
  readonly #links = new Map<string, ConnectionView>();

  constructor(announce: (identityId: string, link: ConnectionView) => void) {
    this.#announce = announce;
  }

  /** Returns the connection from one computer to another, which accepts it. */
  open(identityId: string, controllerDeviceId: string, targetDeviceId: string): ConnectionView {
    const key = JSON.stringify([identityId, controllerDeviceId, targetDeviceId]);
    const known = this.#links.get(key);
    if (known?.status === 'ACTIVE') return known;
    const now = Date.now();
    const ids = { targetDeviceId, controllerDeviceId };
    const updatedAt = Math.max(now, (known?.updatedAt ?? 0) + 1);
    const link = { ...ids, status: 'ACTIVE', createdAt: known?.createdAt ?? now, updatedAt };
    this.#links.set(key, link);
    this.#announce(identityId, link);
    return link;
  }

  /** Has the connections to a computer follow whether it accepts them. */
  update({ identityId, id }: Device, status: string): void {
    for (const [key, link] of this.#links) {
      const [owner] = JSON.parse(key) as string[];
      const isOurs = owner === identityId && link.targetDeviceId === id;
      if (!isOurs || link.status === status || link.status === 'DELETED') continue;
      // Of two changes at the same time, computers would keep the one that ends the connection.
      const changed = { ...link, status, updatedAt: Math.max(Date.now(), link.updatedAt + 1) };
      this.#links.set(key, changed);
      this.#announce(identityId, changed);
    }
  }
}
