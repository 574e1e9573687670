import type { Dispose } from '#shared/async/disposable.ts';
import type {
  GuestCookie,
  GuestPermission,
  GuestRequestHold,
  GuestSession,
  GuestStorageKind,
} from './api.ts';
import { type BrowserCookie, isSentTo, toGuestCookie } from '../browser/cookies.ts';
import type { GuestPartition } from './partition.ts';

const storageTypes: Record<GuestStorageKind, string> = {
  localStorage: 'local_storage',
  indexedDb: 'indexeddb',
  serviceWorkers: 'service_workers',
  cacheStorage: 'cache_storage',
};

/** Gives access to the cookies and the storage of one partition. */
export class PartitionSession implements GuestSession {
  readonly #partition: GuestPartition;
  readonly onDownload: GuestSession['onDownload'];

  constructor(partition: GuestPartition) {
    this.#partition = partition;
    this.onDownload = partition.downloads.onDownload;
  }

  async cookies(url?: string): Promise<GuestCookie[]> {
    return (await this.#read(url)).map(toGuestCookie);
  }

  async setCookie(cookie: GuestCookie): Promise<void> {
    await this.#partition.send('Storage.setCookies', { cookies: [cookie] });
  }

  async removeCookie(url: string, name: string): Promise<void> {
    const found = (await this.#read(url)).filter((cookie) => cookie.name === name);
    if (found.length === 0) return;
    // The browser deletes a cookie that has expired.
    const cookies = found.map((cookie) => ({ ...cookie, expires: 1 }));
    await this.#partition.send('Storage.setCookies', { cookies });
  }

  async clearStorage(origin: string, kinds: readonly GuestStorageKind[]): Promise<void> {
    if (!this.#partition.isUsed || kinds.length === 0) return;
    await this.#partition.send('Storage.clearDataForOrigin', {
      origin,
      storageTypes: kinds.map((kind) => storageTypes[kind]).join(),
    });
  }

  clear(): Promise<void> {
    return this.#partition.clear();
  }

  setPermission(decide: (origin: string, kind: GuestPermission) => boolean): void {
    this.#partition.permissions.decide = decide;
  }

  holdRequests(hold: GuestRequestHold): Dispose {
    return this.#partition.holds.add(hold);
  }

  serve(...served: Parameters<GuestSession['serve']>): Dispose {
    return this.#partition.gate.serve(...served);
  }

  async #read(url?: string): Promise<BrowserCookie[]> {
    if (!this.#partition.isUsed) return [];
    const { cookies } = await this.#partition.send<{ cookies: BrowserCookie[] }>(
      'Storage.getCookies',
    );
    return url === undefined ? cookies : cookies.filter((it) => isSentTo(it, new URL(url)));
  }
}
