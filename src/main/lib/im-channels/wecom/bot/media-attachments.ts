import path from 'node:path';
import type { WeComMediaType } from '@wecom/aibot-node-sdk';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WECOM_BOT_EVENTS } from '#shared/tracking-events/channels-weixin.ts';
import { readDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { toBotError, type WecomBotClient } from './bot-client.ts';

export interface MediaAttachment {
  path: string;
  type: ChannelMediaType;
  fileName?: string;
}

interface MediaSendResult {
  sent: number;
  failed: number;
  /** The message of the last failure. */
  lastError?: string;
}

interface Deps {
  log: CategoryLogger;
  track: (event: { event_type: string; media_type: string; success: boolean }) => Promise<unknown>;
}

/** Sends each file as a message of its own. A file that fails does not hold up the others. */
export async function sendMediaAttachments(
  client: Pick<WecomBotClient, 'uploadMedia' | 'sendMediaMessage'>,
  chatId: string,
  attachments: readonly MediaAttachment[],
  { log, track }: Deps,
): Promise<MediaSendResult> {
  const result: MediaSendResult = { sent: 0, failed: 0 };
  const record = (mediaType: string, success: boolean): void => {
    const event_type = WECOM_BOT_EVENTS.MEDIA_UPLOAD;
    track({ event_type, media_type: mediaType, success }).catch((error: unknown) =>
      log.warn('Failed to track a media upload', { error: errorMessage(error) }),
    );
  };
  for (const attachment of attachments) {
    try {
      const content = await readDeliverableFile(attachment.path);
      const type = mapOutboundMediaType(attachment);
      const filename = attachment.fileName ?? path.basename(attachment.path);
      const { media_id: mediaId } = await client.uploadMedia(content, { type, filename });
      await client.sendMediaMessage(chatId, type, mediaId);
      result.sent++;
      const sizeKb = Math.round(content.length / 1024);
      log.info('Media message sent', { type, filename, mediaId, sizeKb });
      record(type, true);
    } catch (error) {
      result.failed++;
      result.lastError = toBotError(error).message;
      log.warn('Failed to send a media message', {
        type: attachment.type,
        error: result.lastError,
      });
      record(attachment.type, false);
    }
  }
  return result;
}

/** WeCom only plays voice messages in AMR, so other audio is sent as a file. */
function mapOutboundMediaType({ path: file, type }: MediaAttachment): WeComMediaType {
  if (type !== 'audio') return type;
  return path.extname(file).toLowerCase() === '.amr' ? 'voice' : 'file';
}
