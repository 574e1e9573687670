import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ChannelSendResult,
  SendReplyParams,
} from '../../framework/platform-adapter/send-reply.ts';
import type { TeamsReplyContext } from '../conversations.ts';
import type { GatewayCommands } from '../gateway/gateway-commands.ts';

/** Shows a message that the user wrote on the computer. Its files stay there, and only their names are sent. */
export async function sendSyncRelayPlaceholders(
  { text, media = [] }: Pick<SendReplyParams, 'text' | 'media'>,
  { reference, isGroup, inboundActivityId }: TeamsReplyContext,
  client: Pick<GatewayCommands, 'send'>,
  logger: CategoryLogger,
): Promise<ChannelSendResult> {
  const placeholders = media.map(({ type, fileName, path: file }) => {
    const name = toSafeName(fileName || path.win32.basename(file) || '(unnamed)');
    return type === 'image' ? `[Pic: ${name}]` : `[File: ${name}]`;
  });
  const content = [text, placeholders.join('\n')].filter(Boolean).join('\n\n');
  if (!content) return { ok: true };
  const replyToId = isGroup ? inboundActivityId : undefined;
  try {
    const messageId = await client.send(reference, { text: content, replyToId });
    const count = placeholders.length;
    logger.info('Teams sync-relay placeholders sent', { count, activityId: messageId });
    return { ok: true, messageId };
  } catch (error) {
    logger.warn('Teams sync-relay send failed', { error: errorMessage(error) });
    return { ok: false, error: errorMessage(error) };
  }
}

/** A name must not end its placeholder or format the text around it. */
function toSafeName(name: string): string {
  return name.replaceAll(/[\p{Cc}[\]<>*_`]/gu, ' ').trim() || '(unnamed)';
}
