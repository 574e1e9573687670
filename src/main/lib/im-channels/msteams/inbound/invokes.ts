import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CardPress } from '../../framework/plugins/channel-plugin.ts';
import { buildTeamsSessionConversationId } from '../conversations.ts';
import type { GatewayCommands } from '../gateway/gateway-commands.ts';
import type { TeamsFileSender } from '../replies/file-sender.ts';
import type { TeamsPermissionCards } from '../replies/permission-cards.ts';
import type { TeamsActivity } from './activity.ts';

interface Deps {
  cards: TeamsPermissionCards;
  files: Pick<TeamsFileSender, 'handleConsent'>;
  client: Pick<GatewayCommands, 'send'>;
  handleCardPress: (press: CardPress) => boolean;
}

/** Handles what somebody chose on a card: the answer to a permission request, or to the offer of a file. */
export async function handleGatewayInvoke(
  activity: TeamsActivity,
  logger: CategoryLogger,
  { cards, files, client, handleCardPress }: Deps,
): Promise<void> {
  const { name, value, conversation, from, reference } = activity;
  const { requestId, action } = readChoice(value);
  logger.info('Teams invoke received', {
    name,
    action,
    requestId,
    conversation: conversation.id.slice(-12),
  });
  if (name === 'fileConsent/invoke') {
    let isLost: boolean;
    try {
      isLost = (await files.handleConsent(value)).status === 'expired';
    } catch (error) {
      logger.warn('Failed to send an accepted file', { error: errorMessage(error) });
      isLost = true;
    }
    if (isLost && reference) {
      await client.send(reference, { text: t('channels.teams.file.gone') });
    }
    return;
  }
  if (!requestId || !action) return;
  const conversationId =
    cards.getConversationId(requestId) ?? buildTeamsSessionConversationId(activity);
  const userId = from.aadObjectId || from.id;
  const isAnswered = handleCardPress({ cardId: requestId, action, conversationId, userId });
  if (isAnswered) await cards.settle(requestId, action);
  else logger.debug('Teams invoke not matched to any permission waiter');
}

/** Cards of the newer kind put the choice into the data of their action. */
function readChoice(value: unknown): { requestId?: string; action?: PermissionAction } {
  if (!isRecord(value)) return {};
  const data = isRecord(value.action) ? value.action.data : value;
  if (!isRecord(data)) return {};
  const { requestId, action } = data;
  const isKnown = action === 'allow' || action === 'deny' || action === 'stop';
  return {
    requestId: typeof requestId === 'string' ? requestId : undefined,
    action: isKnown ? action : undefined,
  };
}
