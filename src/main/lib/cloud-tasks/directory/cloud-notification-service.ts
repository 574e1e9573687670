import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { TokenSource } from '#main/auth/api/api-session.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CloudContext } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { openWithCredential } from '../connection/session-source.ts';
import { NotificationManager, type NotificationManagerOptions } from './notification-manager.ts';

export interface NotificationServiceOptions extends Pick<
  NotificationManagerOptions,
  'reconnect' | 'heartbeat'
> {
  context: Pick<CloudContext, 'acquireCredential' | 'getScopeSnapshot' | 'subscribeContext'>;
  /** Returns undefined while there is no service for background tasks. */
  configuration: () => { notifyWsUrl: string } | undefined;
  accounts?: TokenSource;
  log: CategoryLogger;
}

/** Shares one connection for the account's notifications. It is open only while somebody waits for them. */
export class CloudNotificationService {
  readonly #options: NotificationServiceOptions;
  readonly #manager: NotificationManager;
  readonly #watchers = new CountedLease(() => this.configurationChanged());
  readonly #unfollowContext: Dispose;
  /** Says for whom and to where the connection was opened. */
  #target: string | undefined;

  constructor(options: NotificationServiceOptions) {
    this.#options = options;
    const { context, reconnect, heartbeat, log } = options;
    this.#manager = new NotificationManager({
      connect: async (open) => {
        const { notifyWsUrl } = options.configuration() ?? {};
        if (notifyWsUrl === undefined) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
        const { scope } = context.getScopeSnapshot();
        const { accounts = getAuthManagerV2() } = options;
        return openWithCredential(open, notifyWsUrl, { scope, context, accounts });
      },
      reconnect,
      heartbeat,
      log,
    });
    this.#unfollowContext = context.subscribeContext(() => this.configurationChanged());
  }

  get isConnected(): boolean {
    return this.#manager.state === 'connected';
  }

  get on(): NotificationManager['on'] {
    return this.#manager.on;
  }

  /** Keeps the connection open until the returned function is called. */
  watch(): Dispose {
    return this.#watchers.acquire();
  }

  /** Makes the connection agree with the watchers, the identity and the address of the service. */
  configurationChanged(): void {
    const { context, configuration } = this.#options;
    const { ready, scope } = context.getScopeSnapshot();
    const address = this.#watchers.isHeld && ready ? configuration()?.notifyWsUrl : undefined;
    const target = address && JSON.stringify([address, scope]);
    if (target === this.#target) return;
    this.#target = target;
    this.#manager.disconnect();
    if (target !== undefined) this.#manager.connect();
  }

  /** Tries at once to restore a lost connection. */
  maintain(): void {
    if (this.#target !== undefined) this.#manager.connect();
  }

  dispose(): void {
    this.#unfollowContext();
    this.#target = undefined;
    this.#manager.disconnect();
  }
}
