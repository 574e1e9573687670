import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelManager } from './channel-manager.ts';
import { awaitChatIdentityOperation } from '../identity/paused-identity.ts';
import type { IdentityBoundChannels } from '../identity/loaded-channels.ts';

interface Deps {
  channelManager: Pick<
    ChannelManager,
    | 'getPlugin'
    | 'getRegisteredIds'
    | 'invalidateIdentityProjection'
    | 'reconnectEarly'
    | 'startAll'
    | 'stopAll'
    | 'waitForIdentityShutdown'
  >;
  /** Resolves as soon as no migration works on the user's data. */
  whenBusinessAvailable: () => Promise<void>;
  /** Prepares the identity's stored settings before its channels start. */
  prepareConfigs: () => Promise<void>;
  /** Starts what runs beside the channels for as long as the identity is active. */
  startCompanions: () => Dispose;
  /** Forgets, in this order, what the identity that leaves must no longer see. */
  invalidations: readonly (() => void)[];
  log: CategoryLogger;
}

/** Starts the channels of the identity that becomes active, and closes them when it leaves. */
export class ChannelIdentityActivation implements IdentityBoundChannels {
  readonly #deps: Deps;
  #stopCompanions: Dispose = () => {};

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async activate(scope: LocalIdentityScope): Promise<void> {
    await this.#deps.whenBusinessAvailable();
    await waitForChatIdentityScope(scope);
    await runWithChatIdentityScope(scope, () => this.startConfiguredChannels());
    this.#deps.log.info('Configured channel startup completed');
  }

  async startConfiguredChannels(): Promise<void> {
    const { channelManager, prepareConfigs, startCompanions, log } = this.#deps;
    this.#stopCompanions();
    this.#stopCompanions = startCompanions();
    const preparation = prepareConfigs().catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      log.warn('Failed to prepare the settings of the channels', data);
    });
    await awaitChatIdentityOperation(preparation);
    await channelManager.startAll();
  }

  invalidateIdentityProjection(): void {
    this.#deps.channelManager.invalidateIdentityProjection();
  }

  reconnectEarly(): void {
    this.#deps.channelManager.reconnectEarly();
  }

  async stopChannelIdentityRuntimes(): Promise<void> {
    const { channelManager, invalidations } = this.#deps;
    const steps = [
      ...invalidations,
      ...this.#pluginInvalidations(),
      () => this.invalidateIdentityProjection(),
      this.#stopCompanions,
    ];
    this.#stopCompanions = () => {};
    for (const step of steps) this.#invalidate(step);
    try {
      await channelManager.stopAll('identity-change');
    } finally {
      await channelManager.waitForIdentityShutdown();
    }
  }

  /** A step that fails must not keep the connections open. */
  #invalidate(invalidate: () => void): void {
    try {
      invalidate();
    } catch (error) {
      this.#deps.log.error('Failed to forget the state of the previous identity', {
        error: errorMessage(error),
      });
    }
  }

  #pluginInvalidations(): (() => void)[] {
    const { channelManager } = this.#deps;
    return channelManager
      .getRegisteredIds()
      .map((id) => () => channelManager.getPlugin(id)?.invalidateIdentity?.());
  }
}
