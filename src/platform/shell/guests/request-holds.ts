import type { Dispose } from '#shared/async/disposable.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestRequestHold } from './api.ts';
import type { GuestTarget } from './target.ts';

const documents = { urlPattern: '*', resourceType: 'Document' };

/** Knows which requests of a partition's guests wait for the application. */
export class RequestHolds {
  readonly #holds = new Set<GuestRequestHold>();
  readonly #targets = new Set<GuestTarget>();

  add(hold: GuestRequestHold): Dispose {
    this.#holds.add(hold);
    this.#update();
    return () => {
      if (this.#holds.delete(hold)) this.#update();
    };
  }

  /** Makes the browser report the documents that a page or frame requests, and all other requests that are held. */
  async watch(target: GuestTarget): Promise<void> {
    this.#targets.add(target);
    target.on('detached', () => this.#targets.delete(target));
    await this.#enable(target);
  }

  /** Returns false if the request must fail. */
  async prepare(url: string): Promise<boolean> {
    const { hostname = '', protocol } = URL.parse(url) ?? {};
    if (protocol !== 'https:') return true;
    const holds = Array.from(this.#holds).filter(({ hosts }) =>
      hosts.some((host) =>
        host.startsWith('*.') ? hostname.endsWith(host.slice(1)) : host === hostname,
      ),
    );
    try {
      await Promise.all(holds.map((hold) => hold.prepare(url)));
      return true;
    } catch {
      return false;
    }
  }

  #update(): void {
    for (const target of this.#targets) this.#enable(target).catch(ignoreGone);
  }

  async #enable(target: GuestTarget): Promise<void> {
    const held = Array.from(this.#holds).flatMap(({ hosts }) =>
      hosts.flatMap((host) => [`https://${host}/*`, `https://${host}:*`]),
    );
    await target.send('Fetch.enable', {
      patterns: [documents, ...held.map((urlPattern) => ({ urlPattern }))],
      handleAuthRequests: true,
    });
  }
}
