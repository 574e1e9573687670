import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelManager } from './channel-manager.ts';
import type { ChannelConfig, ChannelPluginDefinition } from '../plugins/channel-plugin.ts';

/** What an action of a channel may use. */
export interface ProfileChannelActionContext {
  channelId: string;
  logger: CategoryLogger;
  getConfig(): ChannelConfig | undefined;
  /** Stores the config and connects the channel with it. */
  saveConfig(config: ChannelConfig): Promise<void>;
  stop(): Promise<void>;
}

type ProfileChannelAction = (context: ProfileChannelActionContext) => unknown;

/** A channel that the package of one customer brings. */
export interface ProfileChannel {
  id: string;
  /** Whether the channel runs without being set up. */
  defaultEnabled: boolean;
  actions: Readonly<Record<string, ProfileChannelAction>>;
  createPlugin(): ChannelPluginDefinition;
}

interface Deps {
  listChannels: () => readonly ProfileChannel[];
  manager: Pick<
    ChannelManager,
    'getConfig' | 'getPlugin' | 'register' | 'saveConfig' | 'stopChannel' | 'updateConfigOnly'
  >;
  createLogger: (category: string) => CategoryLogger;
  log: CategoryLogger;
}

/** Adds the channels of a customer's package to the built-in ones. */
export class ProfileChannels {
  readonly #deps: Deps;
  #accepted: readonly ProfileChannel[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Leaves out channels that fail to register, or whose id a built-in channel has. */
  registerProfileChannels(): void {
    this.#accepted = this.#deps.listChannels().filter((channel) => this.#register(channel));
  }

  /** Enables the channels that run without being set up, unless the identity has settings for them. */
  async ensureProfileChannelDefaultConfigs(): Promise<void> {
    const { manager, log } = this.#deps;
    for (const { id: channelId, defaultEnabled } of this.#accepted) {
      if (!defaultEnabled) {
        const message = 'Skipping default config for profile channel: waiting for user login';
        log.info(message, { channelId });
        continue;
      }
      try {
        let isNew = false;
        await manager.updateConfigOnly(channelId, (config) => {
          isNew = !config;
          return config ? undefined : { enabled: true };
        });
        if (isNew) {
          log.info('Created default profile channel config (enabled: true)', { channelId });
        }
      } catch (error) {
        const data = { channelId, error: errorMessage(error) };
        log.warn('Failed to create default profile channel config (non-fatal)', data);
      }
    }
  }

  /** Returns null if no accepted channel has the action. */
  getProfileChannelActionHandler(
    channelId: string,
    action: string,
  ): { handler: ProfileChannelAction; context: ProfileChannelActionContext } | null {
    const actions = this.#accepted.find(({ id }) => id === channelId)?.actions ?? {};
    const handler = Object.hasOwn(actions, action) ? actions[action] : undefined;
    if (!handler) return null;
    const { manager, createLogger } = this.#deps;
    const context = {
      channelId,
      logger: createLogger(`ProfileChannel:${channelId}`),
      getConfig: () => manager.getConfig(channelId),
      saveConfig: (config: ChannelConfig) => manager.saveConfig(channelId, config),
      stop: () => manager.stopChannel(channelId, 'profile-action'),
    };
    return { handler, context };
  }

  #register(channel: ProfileChannel): boolean {
    const { manager, log } = this.#deps;
    const { id: channelId, defaultEnabled, actions } = channel;
    if (manager.getPlugin(channelId)) {
      const message = 'Skipping profile-injected channel: id collides with a built-in channel';
      log.warn(message, { channelId });
      return false;
    }
    try {
      if (!manager.register(channel.createPlugin())) return false;
      const data = { channelId, defaultEnabled, actions: Object.keys(actions) };
      log.info('Profile-injected channel registered', data);
      return true;
    } catch (error) {
      const data = { channelId, error: errorMessage(error) };
      log.error('Failed to register profile-injected channel (skipped)', data);
      return false;
    }
  }
}
