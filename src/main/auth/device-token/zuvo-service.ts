import type { CategoryLogger } from '#shared/logger.ts';
import type { SecurityModule } from './security-module.ts';

interface ZuvoServiceDeps {
  module: SecurityModule;
  track: (event: { event_type: string; code?: number }) => void;
  log: CategoryLogger;
}

/** Provides the token by which the product's services recognise this device. */
export class ZuvoService {
  readonly #deps: ZuvoServiceDeps;

  constructor(deps: ZuvoServiceDeps) {
    this.#deps = deps;
  }

  init(flag = 0): void {
    const { module, track, log } = this.#deps;
    if (!module.isAvailable()) return log.warn('Zuvo native unavailable, skip init');
    const code = module.initZuvo(flag);
    log.info('Zuvo init triggered', { code });
    track({ event_type: 'security_zuvo_init', code });
  }

  /** Returns null if the module is unavailable or has no token. */
  getToken(flag = 0): string | null {
    const { module, track } = this.#deps;
    if (!module.isAvailable()) return null;
    const { token } = module.getZuvoToken(flag);
    if (!token) track({ event_type: 'security_zuvo_token_missing' });
    return token || null;
  }
}
