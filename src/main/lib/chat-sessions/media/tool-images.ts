import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { RuntimeMediaAssetStore } from './runtime-media-asset-store.ts';

const log = createCategoryLogger('ToolImages');

/** Replaces inline tool images with files, so that neither the database nor the pages carry their data. */
export async function persistSdkToolImages(
  events: readonly SessionEvent[],
  chatId: string,
  store: Pick<RuntimeMediaAssetStore, 'persist'>,
): Promise<readonly SessionEvent[]> {
  // This runs for every streamed event, and almost none of them has an image.
  if (!events.some((event) => event.type === 'tool-image-available')) return events;
  const stored: SessionEvent[] = [];
  for (const event of events) {
    if (event.type !== 'tool-image-available' || event.base64Data === undefined) {
      stored.push(event);
      continue;
    }
    const { base64Data, ...rest } = event;
    const { toolCallId, mediaType } = event;
    try {
      const file = await store.persist({
        chatId,
        assetId: toolCallId,
        mediaType: 'image',
        mimeType: mediaType,
        base64Data,
        filenamePrefix: 'mcp_image',
      });
      stored.push({ ...rest, imagePath: file.path });
    } catch (error) {
      log.warn('Failed to save SDK tool image', { toolCallId, error: errorMessage(error) });
    }
  }
  return stored;
}
