import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getTypedText } from '../plugins/inbound-envelope.ts';
import type { AdmissionDecision, ChannelPluginDefinition } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { PairingManager } from './pairing-manager.ts';
import { maxKeptMessages } from './pending-requests.ts';

interface Deps {
  getPlugin: (channelId: string) => ChannelPluginDefinition | null;
  pairing: PairingManager;
  log: CategoryLogger;
}

/**
 * Says whether a message may reach the agent. If not, `replyText` is what its sender is told, if anything, and `isKept`
 * whether the message waits for the user's decision. `released` are their earlier messages, if this one was a valid pairing
 * code.
 */
export type Admission =
  | { isAdmitted: true; extraPrompt?: string }
  | {
      isAdmitted: false;
      replyText?: string;
      isKept?: boolean;
      released?: readonly InboundMessage[];
    };

type PairingCodePolicy = Extract<AdmissionDecision, { action: 'pairingCodePolicy' }>;

/** Applies the access policy of the message's channel. The message of an unknown sender is kept for the user. */
export async function admitMessage(
  message: InboundMessage,
  { getPlugin, pairing, log }: Deps,
): Promise<Admission> {
  const { channelId } = message;
  const decision = await askPlugin(message, getPlugin(channelId), log);
  if (decision?.action === 'replyAndBlock') {
    return { isAdmitted: false, replyText: decision.replyText };
  }
  if (pairing.resolveAccessPolicy(channelId) === 'open') return { isAdmitted: true };
  const robotId = pairing.getRobotId(channelId);
  if (pairing.isPairedForMessage(channelId, robotId, message).paired) {
    return { isAdmitted: true, extraPrompt: decision?.pairedExtraPrompt };
  }
  return { isAdmitted: false, ...answerUnpaired(message, decision, pairing) };
}

function answerUnpaired(
  message: InboundMessage,
  decision: PairingCodePolicy | undefined,
  pairing: PairingManager,
): Omit<Extract<Admission, { isAdmitted: false }>, 'isAdmitted'> {
  const canConsumeCode = decision?.canConsumePairingCode ?? true;
  if (canConsumeCode && pairing.looksLikePairingCode(getTypedText(message))) {
    const result = pairing.consumeCode(message);
    if (result === 'wrong') return { replyText: t('channels.admission.wrongCode') };
    if ('lockedMinutes' in result) {
      return { replyText: t('channels.admission.locked', { minutes: result.lockedMinutes }) };
    }
    return { replyText: t('channels.admission.paired'), released: result };
  }
  if (decision?.unpairedFallback) return { replyText: decision.unpairedFallback.replyText };
  // One notice of each kind is enough. Answering each message could start an endless exchange with another bot.
  const result = pairing.addOrUpdatePendingRequest(message);
  if (result === 'new') return { isKept: true, replyText: t('channels.admission.pending') };
  if (result !== 'full') return { isKept: result === 'added' };
  return { replyText: t('channels.admission.full', { count: maxKeptMessages }) };
}

async function askPlugin(
  msg: InboundMessage,
  plugin: ChannelPluginDefinition | null,
  log: CategoryLogger,
): Promise<AdmissionDecision | undefined> {
  try {
    return await plugin?.checkLegacyAdmission?.({ msg, text: msg.content.text });
  } catch (error) {
    const fields = { channelId: msg.channelId, error: errorMessage(error) };
    log.warn('Channel admission hook failed, using generic admission', fields);
    return undefined;
  }
}
