import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import type { ChannelManager } from './channel-manager.ts';

interface Deps {
  manager: Pick<
    ChannelManager,
    | 'getAllStatuses'
    | 'getChannelErrors'
    | 'getConfig'
    | 'getPlugin'
    | 'getRegisteredIds'
    | 'getStatus'
  >;
}

/** What pages may read of the channels. */
export class ChannelFacade {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getAllStatuses(): Record<string, ChannelStatus> {
    return this.#deps.manager.getAllStatuses();
  }

  getChannelErrors(): Record<string, string> {
    return this.#deps.manager.getChannelErrors();
  }

  getStatus(channelId: string): ChannelStatus {
    return this.#deps.manager.getStatus(channelId);
  }

  getEnabledFlags(): Record<string, boolean> {
    return this.#collect((id) => this.#deps.manager.getConfig(id)?.enabled === true);
  }

  isRemoteGateOpen(channelId: string): boolean {
    return this.#deps.manager.getPlugin(channelId)?.config.isRemoteGateOpen?.() === true;
  }

  #collect(read: (channelId: string) => boolean): Record<string, boolean> {
    const ids = this.#deps.manager.getRegisteredIds();
    return Object.fromEntries(ids.map((id) => [id, read(id)]));
  }
}
