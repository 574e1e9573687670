import { stat } from 'node:fs/promises';
import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ReplyMedia } from '../../framework/platform-adapter/convert-presentation.ts';
import type { FeishuApi } from '../api/feishu-api.ts';
import { maxImageBytes, uploadFile, uploadImage } from '../api/media-upload.ts';
import type { FeishuMessages, FeishuSendResult } from '../api/messages.ts';

interface Deps {
  api: FeishuApi;
  messages: FeishuMessages;
  /** Returns the file's real path. Throws if the file may not leave the computer. */
  assertDeliverable: (file: string) => Promise<string>;
  /** Returns the key by which the platform recognises an item that is sent again. */
  keyOf?: (item: ReplyMedia) => string | undefined;
  /** Told of each item that was sent, and of each that was not. */
  onSent?: (item: ReplyMedia) => void;
  onFailed?: (item: ReplyMedia) => void;
}

/** Sends files to a chat, each as a message of its own. */
export async function sendMediaAttachmentsFeishu(
  deps: Deps,
  items: readonly ReplyMedia[],
  chatId: string,
): Promise<FeishuSendResult> {
  let messageId: string | undefined;
  let sentCount = 0;
  let failedCount = 0;
  for (const item of items) {
    const result = await sendItem(deps, item, chatId);
    if (result.ok) {
      ({ messageId } = result);
      sentCount++;
      deps.onSent?.(item);
    } else {
      deps.api.log.warn('Failed to send media', { type: item.type, error: result.error });
      failedCount++;
      deps.onFailed?.(item);
    }
  }
  if (failedCount === 0) return { ok: true, messageId };
  if (sentCount === 0) return { ok: false, error: 'Failed to send media attachments' };
  const error = `${failedCount} media item(s) failed to send`;
  return { ok: true, messageId, status: 'partial_sent', error };
}

async function sendItem(
  { api, messages, assertDeliverable, keyOf }: Deps,
  item: ReplyMedia,
  chatId: string,
): Promise<FeishuSendResult> {
  try {
    if (!(await pathExists(item.path))) {
      api.log.warn('Media file not found, skipping');
      return { ok: false, error: 'The file does not exist' };
    }
    const file = await assertDeliverable(item.path);
    const { size } = await stat(file);
    const options = { idempotencyKey: keyOf?.(item) };
    if (item.type === 'image' && size <= maxImageBytes) {
      const imageKey = await uploadImage(api, file);
      return await messages.sendImageMessageProactive(chatId, imageKey, options);
    }
    const fileName = item.fileName ?? path.basename(item.path);
    const fileKey = await uploadFile(api, file, fileName);
    return await messages.sendFileMessageProactive(chatId, fileKey, options);
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
