import * as z from 'zod';
import {
  type CapabilityRequest,
  type CapabilityResult,
  type ChangeDescription,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ImChannelServices, SenderRequest } from './im-channel-services.ts';

interface Deps {
  t: Translator;
  log: CategoryLogger;
}

const supported = 'Supported: generateCode, approve, ignore';
const nobodyWaits = 'There is no pending request of this sender';
const text = z.string().trim().min(1).optional().catch(undefined);
const senderSchema = z.object({
  senderId: text,
  senderStaffId: text,
  conversationId: text,
  conversationType: text,
});

/** Decides who may talk to the agent through a channel. Only the user can admit somebody. */
export class ChannelPairing {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Says who could write to the agent after the call. Throws if nobody waits for that. */
  describeChange(
    { pairingManager }: ImChannelServices,
    channelId: string,
    params: Record<string, unknown>,
  ): ChangeDescription {
    const { t } = this.#deps;
    const { senderId = '', conversationId = '' } = senderSchema.parse(params);
    // The user knows people by their names. An id, which the agent may have from anybody, says nothing.
    const name =
      params.action === 'approve'
        ? pairingManager.findPendingName(channelId, conversationId, senderId)
        : t('devizovev-connector.channels.anyone');
    if (!name) throw new Error(nobodyWaits);
    return {
      title: t('devizovev-connector.channels.admit'),
      summary: t('devizovev-connector.channels.admit.text'),
      details: [{ name: t('devizovev-connector.channels.sender'), value: name }],
      params: { ...params, name },
    };
  }

  async executePairingAction(
    services: ImChannelServices,
    channelId: string,
    request: CapabilityRequest,
  ): Promise<CapabilityResult> {
    const { params = {} } = request;
    if (!services.PAIRING_SUPPORTED_CHANNELS.has(channelId)) {
      return fail(`Channel "${channelId}" does not support pairing management`);
    }
    const sender = senderSchema.parse(params);
    const { pairingManager } = services;
    switch (params.action) {
      case undefined:
        return fail(`Missing params.action. ${supported}`);
      case 'ignore':
        return this.ignorePendingRequest(services, channelId, sender);
      case 'generateCode':
        return (
          services.rejectPolicyDeniedAction(channelId) ??
          pairingManager.generatePairingCode(channelId)
        );
      case 'approve': {
        const { senderId, conversationId } = sender;
        if (!senderId || !conversationId) return missingSender('approve');
        const name = pairingManager.findPendingName(channelId, conversationId, senderId);
        // The user has agreed to the sender of this name.
        if (!name || name !== params.name) return fail(nobodyWaits);
        return (
          services.rejectPolicyDeniedAction(channelId) ??
          pairingManager.approvePendingRequest(channelId, sender)
        );
      }
      default:
        return fail(`Unknown pairing action: ${String(params.action)}. ${supported}`);
    }
  }

  ignorePendingRequest(
    { pairingManager }: ImChannelServices,
    channelId: string,
    { senderId, senderStaffId, conversationId, conversationType = 'direct' }: SenderRequest,
  ): CapabilityResult {
    if (!senderId || !conversationId) return missingSender('ignore');
    try {
      const bindingKey =
        pairingManager.findPendingBindingKey(channelId, conversationId, senderId) ??
        pairingManager.computeBindingKey(conversationType, senderId, senderStaffId, conversationId);
      pairingManager.removePendingRequest(channelId, bindingKey);
      pairingManager.broadcastPendingPairingUpdated();
      const fields = { channelId, bindingKey: bindingKey.slice(-8) };
      this.#deps.log.info('Pending pairing request ignored via Connector', fields);
      return succeed(`Pending request ignored for ${channelId}`);
    } catch (error) {
      return fail(errorMessage(error));
    }
  }
}

function missingSender(action: string): CapabilityResult {
  return fail(`Missing params.senderId and params.conversationId for ${action}`);
}
