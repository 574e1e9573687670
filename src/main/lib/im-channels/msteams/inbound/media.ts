import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { CodedError } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { InboundMedia } from '../../framework/plugins/inbound-message.ts';
import type { TeamsActivityAttachment } from './activity.ts';

const maxBytes = 100 * 1024 * 1024;
const aliases: Record<string, string> = {
  jpeg: 'jpg',
  pjpeg: 'jpg',
  'svg+xml': 'svg',
  'x-png': 'png',
};
const knownExtensions = new Set(
  'png jpg gif webp svg bmp tif tiff heic heif pdf doc docx xls xlsx ppt pptx txt csv zip'.split(
    ' ',
  ),
);
/** Where Microsoft keeps the files of Teams. */
const fileHosts =
  /(?:^|\.)(?:sharepoint\.com|sharepoint\.cn|1drv\.com|teams\.microsoft\.com|skype\.com|botframework\.com)$/;

/** Returns the file extension for the second part of an attachment's type, if it is a known one. */
export function normalizeTeamsMediaExtension(subtype: string): string | undefined {
  const name = subtype.trim().toLowerCase();
  const extension = aliases[name] ?? name;
  return knownExtensions.has(extension) ? extension : undefined;
}

interface Deps {
  fetch: typeof globalThis.fetch;
  directory: string;
  /** The gateway passes on the pictures that only the bot may read. */
  gatewayOrigin: string;
  gatewayToken: string;
}

/** Downloads an attachment. Returns undefined for one that is not a file, such as a card. */
export async function downloadAttachment(
  { contentType, contentUrl, content, name }: TeamsActivityAttachment,
  { fetch, directory, gatewayOrigin, gatewayToken }: Deps,
): Promise<InboundMedia | undefined> {
  const [kind = '', subtype = ''] = contentType.toLowerCase().split('/');
  const isFile = contentType === 'application/vnd.microsoft.teams.file.download.info';
  const address = isFile ? content?.downloadUrl : kind === 'image' ? contentUrl : undefined;
  if (!address) return undefined;
  const url = new URL(address);
  const isFromGateway = url.origin === gatewayOrigin;
  const isFromMicrosoft = url.protocol === 'https:' && !url.port && fileHosts.test(url.hostname);
  if (!isFromGateway && !isFromMicrosoft) throw new CodedError('TEAMS_FILE_ADDRESS_REFUSED');
  const response = await fetch(url, {
    headers: isFromGateway ? { authorization: `Bearer ${gatewayToken}` } : {},
    redirect: 'error',
  });
  if (!response.ok) throw new Error(`Download failed: ${response.status}`);
  const type = isFile ? (content?.fileType ?? '') : subtype;
  const extension = normalizeTeamsMediaExtension(type) ?? path.extname(name ?? '').slice(1, 11);
  const suffix = /^\w+$/.test(extension) ? `.${extension}` : '';
  const file = path.join(directory, `teams-${randomUUID()}${suffix}`);
  await downloadToFile(response, file, { maxBytes });
  const mimeType = response.headers.get('content-type')?.split(';')[0];
  return { type: toMediaType(mimeType ?? contentType), path: file, mimeType, fileName: name };
}

function toMediaType(mimeType: string): ChannelMediaType {
  const [kind] = mimeType.split('/');
  return kind === 'image' || kind === 'audio' || kind === 'video' ? kind : 'file';
}
