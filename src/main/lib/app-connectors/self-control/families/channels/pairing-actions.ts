import * as z from 'zod';
import type { ActionConfirmations } from '#main/lib/capabilities/action-confirmation.ts';
import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { changeIfConfirmed } from '#main/lib/capabilities/confirmed-change.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ImChannelServices, SenderRequest } from './im-channel-services.ts';

interface Deps {
  confirmations: ActionConfirmations;
  t: Translator;
  log: CategoryLogger;
}

const supported = 'Supported: generateCode, approve, ignore';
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
    const { t } = this.#deps;
    switch (params.action) {
      case undefined:
        return fail(`Missing params.action. ${supported}`);
      case 'ignore':
        return this.ignorePendingRequest(services, channelId, sender);
      case 'generateCode':
        return this.#admit(
          services,
          channelId,
          request,
          t('devizovev-connector.channels.anyone'),
          () => pairingManager.generatePairingCode(channelId),
        );
      case 'approve': {
        const { senderId, conversationId } = sender;
        if (!senderId || !conversationId) return missingSender('approve');
        // The user knows people by their names. An id, which the agent may have from anybody, says nothing.
        const name = pairingManager.findPendingName(channelId, conversationId, senderId);
        if (!name) return fail('There is no pending request of this sender');
        return this.#admit(services, channelId, request, name, () =>
          pairingManager.approvePendingRequest(channelId, sender),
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

  async #admit(
    services: ImChannelServices,
    channelId: string,
    request: CapabilityRequest,
    name: string,
    admit: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    const refusal = services.rejectPolicyDeniedAction(channelId);
    if (refusal) return refusal;
    const question = {
      action: 'approve',
      subject: 'channel-sender',
      name: `${name} (${channelId})`,
    } as const;
    return changeIfConfirmed(this.#deps.confirmations, request, question, admit);
  }
}

function missingSender(action: string): CapabilityResult {
  return fail(`Missing params.senderId and params.conversationId for ${action}`);
}
