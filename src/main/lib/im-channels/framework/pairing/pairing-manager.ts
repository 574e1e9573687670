import { cutText } from '#shared/cut-text.ts';
import type { AccessPolicy, ConversationType } from '#shared/im-channels/channels.ts';
import type { PendingPairingRequest } from '#shared/im-channels/pairing.ts';
import { shortId } from '#shared/bound-logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getTypedText, renderQuotes } from '../plugins/inbound-envelope.ts';
import type { ChannelConfig, ChannelPluginDefinition } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { BindingKeys } from '../sessions/binding-keys.ts';
import type { broadcastChannelUiEvent } from '../sessions/channel-ui-events.ts';
import type { ImChatSession } from '../sessions/im-chat.ts';
import { accountKeyOf, type OwnAccounts } from './own-accounts.ts';
import { looksLikePairingCode, type PairingCodes } from './pairing-codes.ts';
import type { PairingRepository, PairingRow } from './pairing-repository.ts';
import type {
  IdentityPendingRequest,
  PendingPairingRequests,
  SaveResult,
  SeenRequest,
} from './pending-requests.ts';

interface Deps {
  channels: {
    getPlugin: (channelId: string) => ChannelPluginDefinition | null;
    getConfig: (channelId: string) => ChannelConfig | undefined;
  };
  bindingKeys: BindingKeys;
  pairings: PairingRepository;
  pending: PendingPairingRequests;
  codes: PairingCodes;
  ownAccounts: OwnAccounts;
  getImChatSession: (chatId: string) => ImChatSession | null;
  broadcast: typeof broadcastChannelUiEvent;
  /** Notifies the user of a new request. */
  notify: (senderName: string) => void;
  log: CategoryLogger;
}

const maxPreviewLength = 200;

/** Knows who may write to the agent through a channel, and who waits for permission. */
export class PairingManager {
  readonly #deps: Deps;
  readonly looksLikePairingCode = looksLikePairingCode;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether everybody or only paired senders may write. Where pairing is supported, it is the default. */
  resolveAccessPolicy(channelId: string): AccessPolicy {
    const supported = this.#deps.channels.getPlugin(channelId)?.security.supportedAccessPolicies;
    if (!supported?.includes('pairing')) return 'open';
    const isOpen = this.#deps.channels.getConfig(channelId)?.accessPolicy === 'open';
    return isOpen && supported.includes('open') ? 'open' : 'pairing';
  }

  /** Returns the id of the configured bot. Pairings with another bot do not count. */
  getRobotId(channelId: string): string {
    const { channels } = this.#deps;
    const config = channels.getConfig(channelId) ?? {};
    const robotId = channels.getPlugin(channelId)?.security.resolveRobotId?.(config);
    // A bot without an id of its own must not admit everybody, so the channel stands for it.
    return robotId || channelId;
  }

  generateCode(channelId: string): { code: string; expiresAt: number } {
    return this.#deps.codes.generateCode(channelId);
  }

  /** Pairs the message's sender or group if the message is a valid code, and returns what they have written before. */
  consumeCode(
    message: InboundMessage,
  ): Exclude<ReturnType<PairingCodes['consume']>, 'accepted'> | InboundMessage[] {
    const { channelId, sender, conversationName, conversationType } = message;
    const result = this.#deps.codes.consume(channelId, sender.id, getTypedText(message));
    if (result !== 'accepted') return result;
    const { bindingKey } = this.#deps.bindingKeys.getBindingKeyForMessage(message);
    const subjectName = conversationName || sender.name;
    const robotId = this.getRobotId(channelId);
    this.addPairing(channelId, robotId, bindingKey, conversationType, subjectName, sender.staffId);
    const waiting = this.#deps.pending.remove(channelId, bindingKey);
    this.broadcastPendingPairingUpdated();
    return waiting;
  }

  addPairing(
    channelId: string,
    robotId: string,
    bindingKey: string,
    conversationType: ConversationType,
    subjectName: string,
    senderStaffId: string | undefined,
  ): void {
    const pairing = {
      channelId,
      robotId,
      bindingKey,
      conversationType,
      subjectName,
      senderStaffId,
    };
    this.#deps.pairings.add(pairing);
    this.#deps.log.info('Pairing added', {
      channelId,
      bindingKey: shortId(bindingKey),
      conversationType,
    });
  }

  /** Stores the message, after the earlier ones, until the user has decided about its sender. */
  addOrUpdatePendingRequest(message: InboundMessage): SaveResult {
    const { channelId, conversationId, conversationType, conversationName, sender } = message;
    const { bindingKey, kind } = this.#deps.bindingKeys.getBindingKeyForMessage(message);
    const request: PendingPairingRequest = {
      channelId,
      conversationId,
      conversationType,
      conversationName: conversationName || sender.name,
      senderName: sender.name,
      senderId: sender.id,
      senderStaffId: sender.staffId,
      messageContent: cutText(message.content.text || renderQuotes(message), maxPreviewLength),
      timestamp: message.timestamp || Date.now(),
      bindingKey,
      bindingKeyKind: kind,
    };
    const result = this.#deps.pending.save(request, message);
    this.broadcastPendingPairingUpdated();
    if (result === 'new') this.#deps.notify(request.conversationName);
    return result;
  }

  /** Lists the pairings with the bots that are configured now, newest first. */
  listPairings(channelId?: string): PairingRow[] {
    return this.#deps.pairings
      .list(channelId)
      .filter((pairing) => pairing.robotId === this.getRobotId(pairing.channelId));
  }

  isPaired(channelId: string, robotId: string, bindingKey: string): boolean {
    return this.#deps.pairings.isPaired(channelId, robotId, [bindingKey]);
  }

  isPairedForMessage(
    channelId: string,
    robotId: string,
    message: InboundMessage,
  ): { paired: boolean } {
    const { bindingKeys, pairings } = this.#deps;
    const keys = [
      bindingKeys.getBindingKeyForMessage(message),
      ...bindingKeys.resolveBindingKeyCandidatesFromMessage(message),
    ].map(({ bindingKey }) => bindingKey);
    return { paired: pairings.isPaired(channelId, robotId, keys) };
  }

  /**
   * Returns whether the sender is the signed-in user, who writes from an account that they have marked as their own.
   * Everybody else is a guest. On a platform whose bot belongs to one person, that person is the only sender.
   */
  isOwner({ channelId, sender }: Pick<InboundMessage, 'channelId' | 'sender'>): boolean {
    const { security } = this.#deps.channels.getPlugin(channelId) ?? {};
    if (security?.belongsToOnePerson) return true;
    return this.listOwnAccounts(channelId).includes(accountKeyOf(sender));
  }

  /** Returns whether the sender is taken for a guest only because the user has marked no account as their own yet. */
  mayBeUnmarkedOwner(message: Pick<InboundMessage, 'channelId' | 'sender'>): boolean {
    return !this.isOwner(message) && this.listOwnAccounts(message.channelId).length === 0;
  }

  /** Returns the keys of the accounts that the user has marked as their own. */
  listOwnAccounts(channelId: string): string[] {
    return this.#deps.ownAccounts.list(channelId);
  }

  /** Marks a person's account as the user's own, or no longer. */
  setOwnAccount(channelId: string, accountKey: string, isOwn: boolean): void {
    this.#deps.ownAccounts.set(channelId, accountKey, isOwn);
    this.#deps.log.info('Own account changed', {
      channelId,
      account: shortId(accountKey),
      isOwn,
    });
  }

  /**
   * Returns whether the sender may continue the task that the conversation is bound to. Besides the owner, who has
   * bound it, only the members of a group that the owner has approved may.
   */
  mayUseBoundTask(message: InboundMessage): boolean {
    if (this.isOwner(message)) return true;
    const { channelId, conversationType } = message;
    const robotId = this.getRobotId(channelId);
    return (
      conversationType === 'group' && this.isPairedForMessage(channelId, robotId, message).paired
    );
  }

  /** Tells whether the chat's conversation has to be paired, and whether it is. */
  checkChatPairingStatus(chatId: string): { needsPairing: boolean; isPaired: boolean } {
    const { channelId, storedContext } = this.#deps.getImChatSession(chatId) ?? {};
    if (!channelId || !storedContext || this.resolveAccessPolicy(channelId) !== 'pairing') {
      return { needsPairing: false, isPaired: true };
    }
    const candidates = this.#deps.bindingKeys.resolveBindingKeyCandidates(channelId, storedContext);
    const keys = candidates.map(({ bindingKey }) => bindingKey);
    const isPaired = this.#deps.pairings.isPaired(channelId, this.getRobotId(channelId), keys);
    return { needsPairing: true, isPaired };
  }

  findPendingBindingKey(
    channelId: string,
    conversationId: string,
    senderId: string,
  ): string | undefined {
    return this.findPendingRequest(channelId, conversationId, senderId)?.bindingKey;
  }

  findPendingRequest(
    channelId: string,
    conversationId: string,
    senderId: string,
  ): IdentityPendingRequest | undefined {
    return this.#deps.pending
      .listIdentityPendingRequests(channelId)
      .find(
        (request) => request.conversationId === conversationId && request.senderId === senderId,
      );
  }

  listIdentityPendingRequests(channelId?: string): IdentityPendingRequest[] {
    return this.#deps.pending.listIdentityPendingRequests(channelId);
  }

  /** Pairs who has asked and returns the messages that wait for an answer. */
  approve(channelId: string, bindingKey: string, seen: SeenRequest): InboundMessage[] {
    const messages = this.#deps.pending.approveIdentityPendingRequest(channelId, bindingKey, seen);
    this.broadcastPendingPairingUpdated();
    return messages;
  }

  /** Drops a request together with its messages. Throws if it has changed since the user saw it. */
  ignore(channelId: string, bindingKey: string, seen: SeenRequest): void {
    this.#deps.pending.consumeIdentityPendingRequest(channelId, bindingKey, seen);
    this.broadcastPendingPairingUpdated();
  }

  removePendingRequest(channelId: string, bindingKey: string): void {
    this.#deps.pending.remove(channelId, bindingKey);
  }

  broadcastPendingPairingUpdated(): void {
    this.#deps.broadcast('im-channels:pending-pairing-updated', {});
  }

  /** Voids all codes, because they were made for the identity that leaves. */
  invalidateIdentityCodes(): void {
    this.#deps.codes.clear();
  }
}
