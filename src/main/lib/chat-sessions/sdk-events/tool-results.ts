import { isRecord } from '#shared/json.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import type { ToolResultBlock } from '#shared/model-api/messages.ts';

type ToolImageEvent = SessionEventOf<'tool-image-available'>;

/** Returns an event for each image of a tool result, whether it is a file, a URL or inline data. */
export function extractMcpToolImages(result: unknown, toolCallId: string): ToolImageEvent[] {
  const meta = isRecord(result) && isRecord(result._meta) ? result._meta : {};
  const hostScreenshotPath = readText(meta['nuvikwork/hostScreenshotPath']);
  return contentOf(result)
    .filter(isImageBlock)
    .flatMap((block): ToolImageEvent[] => {
      const source = isRecord(block.source) ? block.source : {};
      const imagePath = readText(block._savedImagePath) ?? hostScreenshotPath;
      const imageUrl = source.type === 'url' ? readText(source.url) : undefined;
      const sourceData = source.type === 'base64' ? readText(source.data) : undefined;
      const ownData = readText(block.data);
      const base64Data = sourceData ?? ownData;
      if (!imagePath && !imageUrl && !base64Data) return [];
      return [
        {
          type: 'tool-image-available',
          toolCallId,
          ...(imagePath && { imagePath }),
          ...(imageUrl && { imageUrl }),
          mediaType:
            readText(block.mimeType) ??
            readText(source.media_type) ??
            (ownData ? 'image/jpeg' : 'image/png'),
          ...(!imagePath && !imageUrl && { base64Data }),
        },
      ];
    });
}

/** Returns the result without its images and other inline data, which are stored as files instead. */
export function withoutMediaData(result: unknown): unknown {
  const content = contentOf(result);
  const rest = content.filter((block) => !isImageBlock(block)).map(withoutInlineData);
  const isUnchanged = content.every((block, index) => block === rest[index]);
  if (isUnchanged) return result;
  return isRecord(result) ? { ...result, content: rest } : rest;
}

/** Sound and binary resources can have many megabytes, which every page and each stored version would carry. */
function withoutInlineData(block: unknown): unknown {
  if (!isRecord(block)) return block;
  if (block.type === 'audio') return { ...block, data: undefined };
  const { resource } = block;
  const isBinary = block.type === 'resource' && isRecord(resource) && resource.blob !== undefined;
  return isBinary ? { ...block, resource: { ...resource, blob: undefined } } : block;
}

export function textOfToolResult(content: ToolResultBlock['content']): string {
  if (typeof content === 'string') return content;
  return (content ?? []).flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
}

function contentOf(result: unknown): unknown[] {
  const content = isRecord(result) ? result.content : result;
  return Array.isArray(content) ? content : [];
}

function isImageBlock(block: unknown): block is Record<string, unknown> {
  return isRecord(block) && block.type === 'image';
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
