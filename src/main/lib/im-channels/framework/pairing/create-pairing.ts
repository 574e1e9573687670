import type { IdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import type { AgentChatFacade } from '../sessions/agent-chat-facade.ts';
import { BindingKeys } from '../sessions/binding-keys.ts';
import type { broadcastChannelUiEvent } from '../sessions/channel-ui-events.ts';
import { OwnAccounts } from './own-accounts.ts';
import { PairingCodes } from './pairing-codes.ts';
import { PairingManager } from './pairing-manager.ts';
import { PairingRepository } from './pairing-repository.ts';
import { PendingPairingRequests } from './pending-requests.ts';

interface Deps {
  channels: ChannelAccess;
  chats: Pick<AgentChatFacade, 'getImChatSession'>;
  broadcast: typeof broadcastChannelUiEvent;
  /** Notifies the user of a new request. */
  notify: (senderName: string) => void;
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

/** Connects the services that know who may write to the agent. */
export function createPairing({ channels, chats, broadcast, notify, encryption, log }: Deps): {
  pairings: PairingRepository;
  pairingManager: PairingManager;
} {
  const pairings = new PairingRepository();
  const pairingManager: PairingManager = new PairingManager({
    channels,
    bindingKeys: new BindingKeys({
      getPlugin: (channelId) => channels.getPlugin(channelId),
      log,
    }),
    pairings,
    pending: new PendingPairingRequests({
      pairings,
      getRobotId: (channelId) => pairingManager.getRobotId(channelId),
      getConfigRevision: (channelId) => channels.getConfigRevision(channelId),
      encryption,
      log,
    }),
    codes: new PairingCodes({ log }),
    ownAccounts: new OwnAccounts({
      getState: (channelId) => channels.getState(channelId),
      getRobotId: (channelId) => pairingManager.getRobotId(channelId),
    }),
    getImChatSession: (chatId) => chats.getImChatSession(chatId),
    broadcast,
    notify,
    log,
  });
  return { pairings, pairingManager };
}
