import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelMediaStore } from './media-cleanup.ts';

const firstPassDelayMs = 60_000;
const defaultIntervalMs = 360 * 60_000;

interface Deps {
  media: Pick<ChannelMediaStore, 'cleanupAllChannelMedia'>;
  captureScope: () => LocalIdentityScope;
  log: CategoryLogger;
}

/** Deletes the old files of an identity's channels from time to time. */
export class MediaCleanupScheduler {
  readonly #deps: Deps;
  #timers: NodeJS.Timeout[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  startMediaCleanupScheduler(intervalMs = defaultIntervalMs): void {
    if (this.#timers.length > 0) return;
    const scope = this.#deps.captureScope();
    const pass = (): void => this.#cleanUp(scope);
    this.#timers = [setTimeout(pass, firstPassDelayMs), setInterval(pass, intervalMs)];
    for (const timer of this.#timers) timer.unref();
    this.#deps.log.info('Media cleanup scheduler started', { intervalMs });
  }

  stopMediaCleanupScheduler(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers = [];
  }

  #cleanUp(scope: LocalIdentityScope): void {
    const { media, log } = this.#deps;
    try {
      assertLocalIdentityScope(scope);
      runWithChatIdentityScope(scope, () => media.cleanupAllChannelMedia());
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.debug('Skipped media cleanup for unavailable identity', data);
    }
  }
}
