import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { bindAsyncChatIdentityCallback } from '../identity/paused-identity.ts';
import {
  type IdentityChannelContext,
  requireIdentityChannelContext,
} from '../identity/channel-context.ts';
import type {
  CardPress,
  ChannelConfig,
  ChannelRuntimeContext,
  ChannelStateStore,
} from '../plugins/channel-plugin.ts';
import type { ChannelInboundEnvelope } from '../plugins/inbound-message.ts';

export interface RuntimeHostDeps {
  handleInboundEnvelope: (envelope: ChannelInboundEnvelope) => Promise<void>;
  handleCardPress: (channelId: string, press: CardPress) => boolean;
  saveConfigOnly: (channelId: string, config: ChannelConfig) => Promise<void>;
  openState: (channelId: string, scope: LocalIdentityScope) => ChannelStateStore;
  createMediaDirectory: (channelId: string, scope: LocalIdentityScope) => string;
  fetch: typeof globalThis.fetch;
  createLogger: (category: string) => CategoryLogger;
}

/** What belongs to one start of a channel. */
export type ChannelStart = Pick<
  ChannelRuntimeContext,
  'channelId' | 'config' | 'signal' | 'report' | 'run'
> & { context: IdentityChannelContext };

/** Returns what a started plugin may use. All of it ends with the start that it belongs to. */
export function createRuntimeHost(
  deps: RuntimeHostDeps,
  { context, ...start }: ChannelStart,
): ChannelRuntimeContext {
  const { channelId, signal, run } = start;
  const { scope } = context;
  const whenActive: ChannelRuntimeContext['whenActive'] = (work) =>
    bindAsyncChatIdentityCallback(scope, () => run(work), signal)();
  const receive: ChannelRuntimeContext['receive'] = async (envelope) => {
    try {
      await whenActive(() => {
        // Throws if the message claims to come from another channel.
        requireIdentityChannelContext(envelope.channelId);
        return deps.handleInboundEnvelope(envelope);
      });
    } catch (error) {
      if (!hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED')) throw error;
      // The sign-in expired before the message was stored. The platform may take minutes to deliver it again.
      await receive(envelope);
    }
  };
  return {
    ...start,
    log: deps.createLogger(`Channel:${channelId}`),
    whenActive,
    receive,
    handleCardPress: (press) => run(() => deps.handleCardPress(channelId, press)),
    saveConfig: (config) => run(() => deps.saveConfigOnly(channelId, config)),
    state: deps.openState(channelId, scope),
    mediaDirectory: deps.createMediaDirectory(channelId, scope),
    fetch: deps.fetch,
  };
}
