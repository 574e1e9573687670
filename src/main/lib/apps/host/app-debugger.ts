import type { InvocationTarget } from '#platform/app-runtime/protocol.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { APP_SERVICE_ID } from '../constants.ts';
import type { AppHostService } from './app-host-service.ts';
import type { InstalledApp } from './installed-app.ts';

interface Deps {
  readonly host: Pick<AppHostService, 'findInstalled' | 'debug'>;
  /** Shows developer tools. Returns the function that closes their window. */
  readonly openDevTools: (url: string) => Promise<() => Promise<void>>;
}

/** Shows developer tools for the code of applications that the user has installed from a file. */
export class AppDebugger {
  readonly #deps: Deps;
  /** The applications whose tools are open. */
  readonly #debugged = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens a window for each part of the application. Those that are open stay as they are. */
  async open(appId: string): Promise<void> {
    const app = this.#deps.host.findInstalled(appId);
    if (!app?.isFromFile) {
      const message = 'Only applications that were installed from a file can be debugged';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    if (this.#debugged.has(appId)) return;
    this.#debugged.add(appId);
    const service = { kind: 'service', serviceId: APP_SERVICE_ID } as const;
    const targets = [{ kind: 'main' } as const, ...(app.manifest.runtime.service ? [service] : [])];
    const parts = targets.map((target) => this.#openPart(app, target));
    void Promise.allSettled(parts.map(({ ended }) => ended)).then(() =>
      this.#debugged.delete(appId),
    );
    await Promise.all(parts.map(({ opened }) => opened));
  }

  #openPart(
    app: InstalledApp,
    target: InvocationTarget,
  ): { opened: Promise<void>; ended: Promise<void> } {
    const { host, openDevTools } = this.#deps;
    const use = new AbortController();
    let show = (_url: string): void => {};
    const served = new Promise<string>((resolve) => (show = resolve));
    const ended = host.debug(app, target, { signal: use.signal, onServed: show });
    const opened = Promise.race([served, ended]).then(async (url) => {
      if (url === undefined) return;
      try {
        const close = await openDevTools(url);
        // The user may have closed it already.
        void ended.finally(close).catch(() => {});
      } catch (error) {
        use.abort();
        throw error;
      }
    });
    return { opened, ended };
  }
}
