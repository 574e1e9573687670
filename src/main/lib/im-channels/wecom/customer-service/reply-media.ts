import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import {
  type GatewayContext,
  type GatewayMediaType,
  toGatewayMediaType,
  uploadMediaToGateway,
  type WecomGatewayClient,
} from './gateway-client.ts';

interface Attachment {
  path: string;
  type: ChannelMediaType;
}

/** Matches a Markdown image whose target is a file on this computer. */
const LOCAL_IMAGE_RE = /!\[([^\]]*)\]\(((?:file:\/\/)?(?:\/(?!\/)|[a-z]:[\\/])(?:\\ |[^)\n])*)\)/gi;

/**
 * Sends the local images of a reply as messages of their own and takes them out of the text. An image that cannot be
 * sent is named there instead.
 */
export async function postProcessWecomReplyContent(
  text: string,
  gatewayClient: WecomGatewayClient,
  accountId: string,
  toUser: string,
  gatewayContext: GatewayContext,
  openKfId: string,
): Promise<{ text: string; failedFiles: string[] }> {
  const failedFiles: string[] = [];
  const images = Array.from(text.matchAll(LOCAL_IMAGE_RE));
  if (images.length === 0) return { text, failedFiles };
  const target = { gatewayClient, accountId, toUser, gatewayContext, openKfId };
  let remaining = text;
  for (const [reference, , address = ''] of images) {
    const file = address.replace(/^file:\/\//i, '').replaceAll('\\ ', ' ');
    if (!(await pathExists(file).catch(() => false))) {
      gatewayContext.log.warn('An image of a reply does not exist', { name: path.basename(file) });
      continue;
    }
    const isSent = await sendFile(file, 'image', target);
    const name = path.basename(file);
    if (!isSent) failedFiles.push(name);
    const replacement = isSent ? '' : t('channels.media.notSent', { name });
    remaining = remaining.replace(reference, () => replacement);
  }
  return { text: remaining.replaceAll(/\n{3,}/g, '\n\n').trim(), failedFiles };
}

/** Sends each file as a message. Returns the names of those that could not be sent. */
export async function sendMediaAttachmentsWecom(
  attachments: readonly Attachment[],
  gatewayClient: WecomGatewayClient,
  accountId: string,
  toUser: string,
  gatewayContext: GatewayContext,
  openKfId: string,
): Promise<string[]> {
  const failedFiles: string[] = [];
  const target = { gatewayClient, accountId, toUser, gatewayContext, openKfId };
  for (const { path: file, type } of attachments) {
    const name = path.basename(file);
    const exists = await pathExists(file).catch(() => false);
    if (!exists) gatewayContext.log.warn('An attachment is missing', { name });
    else if (await sendFile(file, toGatewayMediaType(type), target)) continue;
    failedFiles.push(name);
  }
  return failedFiles;
}

async function sendFile(
  file: string,
  msgType: GatewayMediaType,
  target: {
    gatewayClient: WecomGatewayClient;
    accountId: string;
    toUser: string;
    gatewayContext: GatewayContext;
    openKfId: string;
  },
): Promise<boolean> {
  const { gatewayClient, accountId, toUser, gatewayContext, openKfId } = target;
  const { log } = gatewayContext;
  const mediaId = await uploadMediaToGateway(file, msgType, accountId, gatewayContext, openKfId);
  if (!mediaId) return false;
  const message = { wecomAccountId: accountId, toUser, msgType, mediaId, openKfId };
  const { ok, error } = await gatewayClient.sendMedia(message);
  if (ok) log.info('Media message sent', { msgType });
  else log.warn('Failed to send a media message', { msgType, error });
  return ok;
}
