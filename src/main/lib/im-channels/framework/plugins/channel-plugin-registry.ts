import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelPluginDefinition } from './channel-plugin.ts';
import { validateChannelMessageContract } from './message-contract.ts';

/** Holds the plugins of the running process. They stay registered when the identity changes. */
export class ChannelPluginRegistry {
  readonly #plugins = new Map<string, ChannelPluginDefinition>();
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Returns false if the id is taken, or if the plugin cannot deliver what it declares. */
  register(plugin: ChannelPluginDefinition): boolean {
    const { id: channelId, message } = plugin;
    if (this.#plugins.has(channelId)) {
      this.#log.warn('Channel plugin already registered', { channelId });
      return false;
    }
    const violations = validateChannelMessageContract(message.capabilities, message.adapter);
    if (violations.length > 0) {
      const data = { channelId, violations: violations.map(({ code }) => code) };
      this.#log.error('Channel plugin message contract is invalid', data);
      return false;
    }
    this.#plugins.set(channelId, plugin);
    this.#log.info('Channel plugin registered', { channelId });
    return true;
  }

  get(channelId: string): ChannelPluginDefinition | null {
    return this.#plugins.get(channelId) ?? null;
  }

  has(channelId: string): boolean {
    return this.#plugins.has(channelId);
  }

  /** Returns the ids in the order in which the plugins registered. */
  listIds(): string[] {
    return [...this.#plugins.keys()];
  }
}
