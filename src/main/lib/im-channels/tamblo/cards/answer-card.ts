import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { getAccessToken } from '../api/access-tokens.ts';
import { createTambloApiRequest, type TambloRequest } from '../api/requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { type AICard, createAICard, defaultCardTemplateId } from './ai-card.ts';
import type { CardTarget } from './card-requests.ts';

/** Shows an empty answer card with the channel's credentials. Returns null if that fails. */
export async function createAICardForTarget(
  config: TambloChannelConfig,
  target: CardTarget,
  log: CategoryLogger,
  {
    channelId = 'tamblo',
    request = createTambloApiRequest(config.endpoints),
  }: { channelId?: string; request?: TambloRequest } = {},
): Promise<AICard | null> {
  const { clientId, clientSecret, endpoints } = config;
  try {
    const card = await createAICard({
      target,
      templateId: config.cardTemplateId ?? defaultCardTemplateId,
      accessToken: await getAccessToken(clientId, clientSecret, log, endpoints),
      robotCode: config.robotCode ?? clientId,
      log,
      request,
    });
    if (!card) return null;
    log.debug('Tamblo AI Card created', { outTrackId: card.outTrackId });
    trackingService.track({
      event_type: IM_CHANNEL_EVENTS.CARD_CREATED,
      channel_id: channelId,
      target_type: target.type,
    });
    const conversationId = target.type === 'group' ? target.openConversationId : target.userId;
    return { ...card, conversationId, createdAt: Date.now() };
  } catch (error) {
    log.warn('Tamblo AI Card creation error', { error: errorMessage(error) });
    return null;
  }
}
