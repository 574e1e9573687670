import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { requireChannelScope } from '../identity/channel-context.ts';
import type { ChannelConfig, ChannelPluginDefinition } from '../plugins/channel-plugin.ts';
import type { IdentityChannelConfigRepository } from './config-repository.ts';
import type { ChannelStateRepository } from './state-repository.ts';

interface Deps {
  configs: IdentityChannelConfigRepository;
  states: Pick<ChannelStateRepository, 'clear'>;
  log: CategoryLogger;
}

type Plugin = Pick<ChannelPluginDefinition, 'id' | 'config'>;

/** Reads and changes the settings of the running operation's identity. Changes of one channel wait for each other. */
export class ChannelConfigs {
  readonly #deps: Deps;
  readonly #writes = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined if there is none, or if it cannot be decrypted at the moment. */
  read(channelId: string): ChannelConfig | undefined {
    const { identityKey } = requireChannelScope();
    try {
      const config = this.#deps.configs.read(identityKey, channelId);
      return config && { ...config };
    } catch (error) {
      const data = { channelId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to read the settings of a channel', data);
      return undefined;
    }
  }

  getRevision(channelId: string): number {
    return this.#deps.configs.getRevision(requireChannelScope().identityKey, channelId);
  }

  write(plugin: Plugin, config: ChannelConfig): Promise<void> {
    return this.#store(plugin, () => config);
  }

  /**
   * Stores what `change` makes of the latest config, unless it returns nothing. Throws if the latest config cannot be
   * decrypted, because it would be lost.
   */
  change(
    plugin: Plugin,
    change: (config: ChannelConfig | undefined) => ChannelConfig | undefined,
  ): Promise<void> {
    const { configs } = this.#deps;
    return this.#store(plugin, (identityKey) => change(configs.read(identityKey, plugin.id)));
  }

  /**
   * Closes the channel with `close` and deletes its config and state. Throws, and deletes nothing, if the config has
   * changed meanwhile or if the platform's own clean-up refuses.
   */
  async delete(
    channelId: string,
    plugin: ChannelPluginDefinition | null,
    { close, assertClosed }: { close: () => Promise<void>; assertClosed: () => void },
  ): Promise<void> {
    const { configs, states } = this.#deps;
    const scope = requireChannelScope();
    const { identityKey } = scope;
    const revision = configs.getRevision(identityKey, channelId);
    await close();
    await this.#writes.run(channelId, async () => {
      assertLocalIdentityScope(scope);
      if (configs.getRevision(identityKey, channelId) !== revision) {
        throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
      }
      assertClosed();
      const answer = await runWithChatIdentityScope(scope, async () =>
        plugin?.config.cleanupBeforeDelete?.(),
      );
      if (answer && answer.action !== 'proceed') throw new CodedError('CHANNEL_DELETION_REFUSED');
      // A start that came in between is undone. The platform has forgotten the channel already.
      assertLocalIdentityScope(scope);
      configs.delete(identityKey, channelId);
      states.clear(identityKey, channelId);
    });
  }

  async #store(
    { id, config: facet }: Plugin,
    getConfig: (identityKey: string) => ChannelConfig | undefined,
  ): Promise<void> {
    const scope = requireChannelScope();
    const { identityKey } = scope;
    await this.#writes.run(id, () => {
      assertLocalIdentityScope(scope);
      const config = getConfig(identityKey);
      if (config) this.#deps.configs.write(identityKey, id, facet.normalize(config));
    });
  }
}
