import type { GuestPermission, GuestSession } from '#platform/shell/guests/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type SiteSession = Pick<GuestSession, 'setPermission' | 'onDownload'>;

interface Deps {
  /** Makes the partition follow the user's proxy. */
  registerChromiumProxyPartition: (partition: string) => Promise<void>;
  /** Decides what a site may use, such as the camera. */
  mayUse: (origin: string, permission: GuestPermission) => boolean;
  installDownloadHook: (partition: string, session: SiteSession) => void;
  log: CategoryLogger;
}

/** Prepares the storage partitions of sites, each once per process. */
export class SiteSessions {
  readonly #deps: Deps;
  readonly #prepared = new Set<string>();
  readonly #preparing = new SingleFlight<string, void>();
  readonly #withPermissions = new WeakSet<SiteSession>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async prepareSession(session: SiteSession, partition: string): Promise<void> {
    if (this.#prepared.has(partition)) return;
    await this.#preparing.run(partition, async () => {
      this.prepareSiteSessionPermissions(session);
      this.#deps.installDownloadHook(partition, session);
      await this.#registerProxy(partition);
      this.#prepared.add(partition);
    });
  }

  prepareSiteSessionPermissions(session: SiteSession): void {
    if (this.#withPermissions.has(session)) return;
    this.#withPermissions.add(session);
    session.setPermission((origin, permission) => this.#deps.mayUse(origin, permission));
  }

  async #registerProxy(partition: string): Promise<void> {
    try {
      await this.#deps.registerChromiumProxyPartition(partition);
    } catch (error) {
      const details = { partition, error: errorMessage(error) };
      this.#deps.log.warn('Failed to register site Session proxy', details);
    }
  }
}
