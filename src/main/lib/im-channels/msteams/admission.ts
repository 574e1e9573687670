import { t } from '#main/lib/desktop/language.ts';
import type { AdmissionDecision } from '../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../framework/plugins/inbound-message.ts';
import { resolveBindingKey } from './conversations.ts';

interface Deps {
  looksLikePairingCode: (text: string) => boolean;
  /** Returns what was written in a group since the agent was last addressed there. */
  takeHistory: (conversationId: string) => string | undefined;
}

/** Decides how a sender is paired: with a code in a personal chat, and by the user's approval in groups. */
export function checkLegacyAdmission(
  { msg, text }: { msg: InboundMessage; text: string },
  { looksLikePairingCode, takeHistory }: Deps,
): AdmissionDecision | undefined {
  if (msg.conversationType === 'direct') {
    const replyText = t('channels.teams.pairing.dmUnpaired');
    return {
      action: 'pairingCodePolicy',
      canConsumePairingCode: true,
      unpairedFallback: { behavior: 'replyOnly', replyText },
    };
  }
  if (msg.conversationType !== 'group') return undefined;
  if (looksLikePairingCode(text)) {
    return { action: 'replyAndBlock', replyText: t('channels.teams.pairing.codeDmOnly') };
  }
  const channelPrompt = resolveBindingKey(msg) && t('channels.teams.pairing.channelPaired');
  const prompts = [channelPrompt, takeHistory(msg.conversationId)].filter(Boolean);
  return {
    action: 'pairingCodePolicy',
    canConsumePairingCode: false,
    ...(prompts.length > 0 && { pairedExtraPrompt: prompts.join('\n\n') }),
  };
}
