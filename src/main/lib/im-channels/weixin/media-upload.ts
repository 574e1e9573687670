import { createHash, randomBytes } from 'node:crypto';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import { readDeliverableFile } from '../framework/media/deliverable-files.ts';
import { type CdnMedia, encryptAesEcb, maxFileBytes } from './ilink/cdn-media.ts';
import type { IlinkAccount, IlinkClient } from './ilink/ilink-client.ts';
import { MessageItemType, type OutboundItem, UploadMediaType } from './ilink/ilink-records.ts';

interface Deps {
  client: Pick<IlinkClient, 'getUploadUrl'>;
  cdn: Pick<CdnMedia, 'upload'>;
}

export interface OutboundFile {
  path: string;
  mediaType: ChannelMediaType;
  fileName?: string;
}

const enciphered = 1;

/** Uploads a file for one user and returns the message part that shows it. Audio is sent as a file. */
export async function uploadMedia(
  { client, cdn }: Deps,
  account: IlinkAccount,
  userId: string,
  file: OutboundFile,
): Promise<OutboundItem> {
  const { size } = await stat(file.path);
  if (size > maxFileBytes) throw new Error('The file is too large for WeChat');
  const content = await readDeliverableFile(file.path);
  const key = randomBytes(16);
  const aeskey = key.toString('hex');
  const encrypted = encryptAesEcb(content, key);
  const filekey = randomBytes(16).toString('hex');
  const { ret, errmsg, upload_param, upload_full_url } = await client.getUploadUrl(account, {
    filekey,
    media_type: uploadTypeOf(file.mediaType),
    to_user_id: userId,
    rawsize: content.length,
    rawfilemd5: createHash('md5').update(content).digest('hex'),
    filesize: encrypted.length,
    no_need_thumb: true,
    aeskey,
  });
  if (ret || !(upload_param || upload_full_url)) {
    throw new Error(`getUploadUrl ret=${ret} errmsg=${errmsg ?? ''}`);
  }
  const target = { filekey, uploadParam: upload_param, fullUrl: upload_full_url };
  const media = {
    encrypt_query_param: await cdn.upload(encrypted, target),
    // The service expects the hexadecimal text of the key, encoded once more.
    aes_key: Buffer.from(aeskey).toString('base64'),
    encrypt_type: enciphered,
  };
  switch (file.mediaType) {
    case 'image':
      return { type: MessageItemType.IMAGE, image_item: { media, mid_size: encrypted.length } };
    case 'video':
      return { type: MessageItemType.VIDEO, video_item: { media, video_size: encrypted.length } };
    case 'audio':
    case 'file': {
      const file_name = file.fileName || path.basename(file.path);
      const file_item = { media, file_name, len: String(content.length) };
      return { type: MessageItemType.FILE, file_item };
    }
  }
}

function uploadTypeOf(mediaType: ChannelMediaType): number {
  if (mediaType === 'image') return UploadMediaType.IMAGE;
  return mediaType === 'video' ? UploadMediaType.VIDEO : UploadMediaType.FILE;
}
