import { errorMessage } from '#shared/errors.ts';
import { fetchTambloNormally } from '../api/requests.ts';
import { buildAtSuffix, createAICard, finishAICard } from '../cards/ai-card.ts';
import type { CardOptions } from '../cards/card-requests.ts';

interface FinalCard extends Omit<CardOptions, 'request'>, Partial<Pick<CardOptions, 'request'>> {
  text: string;
  templateId: string;
}

/** Sends a complete answer as one card. `messageId` is the card's id, also if its text could not be written. */
export async function sendFinalViaAICard({
  text,
  request = fetchTambloNormally,
  ...options
}: FinalCard): Promise<{ ok: boolean; messageId?: string }> {
  const { target, log } = options;
  const card = await createAICard({ ...options, request });
  if (!card) return { ok: false };
  const messageId = card.outTrackId;
  const mentions = target.type === 'group' ? buildAtSuffix(target.atUsers) : '';
  try {
    return { ok: await finishAICard(card, text + mentions, log), messageId };
  } catch (error) {
    log.warn('AI Card finish failed', { error: errorMessage(error) });
    return { ok: false, messageId };
  }
}
