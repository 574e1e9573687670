import type { CategoryLogger } from '#shared/logger.ts';
import type { RuntimeDeliveryCommand } from '../../delivery-commands/runtime-delivery-command.ts';
import type { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { getAccessToken } from '../api/access-tokens.ts';
import type { TambloRequest } from '../api/requests.ts';
import type { CardTarget } from '../cards/card-requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { ConversationMedia } from '../media/conversation-media.ts';
import { cardTargetOf, readReplyContext, type TambloReplyContext } from './reply-context.ts';

/** What the transports need for one command. */
export interface DeliveryScope {
  channelId: string;
  command: RuntimeDeliveryCommand;
  config: TambloChannelConfig;
  context: TambloReplyContext;
  target: CardTarget;
  robotCode: string;
  accessToken: string;
  media: ConversationMedia;
  /** What is left of long texts whose delivery has failed, by message. */
  unsentParts: RecentResults<string[]>;
  /** The files that have arrived, by message. */
  arrivedFiles: RecentResults<Set<string>>;
  request: TambloRequest;
  log: CategoryLogger;
}

/** Throws if the platform gives no access token. */
export async function openDeliveryScope(
  command: RuntimeDeliveryCommand,
  channel: Pick<
    DeliveryScope,
    'channelId' | 'config' | 'unsentParts' | 'arrivedFiles' | 'request' | 'log'
  >,
): Promise<DeliveryScope> {
  const { channelId, config, arrivedFiles, request, log } = channel;
  const { clientId, clientSecret, endpoints, robotCode = clientId } = config;
  const context = readReplyContext({
    isDirect: command.target.conversationType === 'direct',
    conversationId: command.conversationId,
    ...command.replyContext,
  });
  const { logicalMessageId, sourceSubChatId: subChatId } = command;
  const arrived = arrivedFiles.get(logicalMessageId) ?? new Set<string>();
  arrivedFiles.set(logicalMessageId, arrived);
  const resolveFile = (file: string) => assertDeliverableFile(file, { subChatId, channelId });
  return {
    ...channel,
    command,
    context,
    target: cardTargetOf(context, command.conversationId),
    robotCode,
    accessToken: await getAccessToken(clientId, clientSecret, log, endpoints),
    media: new ConversationMedia({ config, context, request, log, resolveFile, arrived }),
  };
}
