import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { CodedError } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { InboundMedia } from '../../framework/plugins/inbound-message.ts';
import { isSlackFileAddress } from '../slack-api.ts';
import type { SlackFile } from './incoming-events.ts';

const maxBytes = 100 * 1024 * 1024;

/** Downloads a file of a message. Throws if it is not on Slack, too large, or not readable for the bot. */
export async function downloadSlackFile(
  file: SlackFile,
  directory: string,
  { fetch, botToken }: { fetch: typeof globalThis.fetch; botToken: string },
): Promise<InboundMedia> {
  const address = file.url_private_download ?? file.url_private ?? '';
  if (!isSlackFileAddress(address)) throw new CodedError('SLACK_FILE_ADDRESS_REFUSED');
  const response = await fetch(address, {
    headers: { authorization: `Bearer ${botToken}` },
    // Without the permission, Slack leads to its sign-in page.
    redirect: 'error',
  });
  if (!response.ok) throw new CodedError('SLACK_FILE_DOWNLOAD_FAILED');
  const extension = /\.\w{1,10}$/.exec(file.name ?? '')?.[0] ?? '';
  const target = path.join(directory, `slack-${randomUUID()}${extension}`);
  await downloadToFile(response, target, { maxBytes });
  const { name: fileName, mimetype: mimeType } = file;
  return { type: toMediaType(mimeType), path: target, fileName, mimeType };
}

function toMediaType(mimeType = ''): ChannelMediaType {
  const [kind] = mimeType.split('/');
  return kind === 'image' || kind === 'audio' || kind === 'video' ? kind : 'file';
}
