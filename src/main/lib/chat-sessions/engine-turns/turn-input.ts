import path from 'node:path';
import type { EnginePromptInput } from '#main/lib/agent-engines/events/engine-session.ts';
import { toBlocks } from '#platform/agent-sdk/model/request.ts';
import { asReminder } from '#platform/agent-sdk/reminder.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { commonImageTypes } from '#shared/files/image-type.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';

const OPENCODE_NATIVE_IMAGE_LIMITS = {
  maxImageBytes: 5 * 1024 * 1024,
  maxDimension: 8000,
  maxPixels: 32_000_000,
};

interface InlineImage {
  /** Base64. */
  data: string;
  mimeType: string;
}

interface ImageOptions {
  supportsImages: boolean;
  /** Writes the image to the task's files and returns its absolute path. */
  storeImage: (image: InlineImage) => Promise<string>;
}

interface EngineImageInput {
  /** Replaces the caller's text, if it is set. */
  promptText?: string;
  images: InlineImage[];
  resourceLinks: { uri: string; name: string; mimeType: string }[];
  imageLocations: ({ imageIndex: number } | { filePath: string })[];
}

/** Splits a user message into its text and its inline images. */
export function splitUserMessage({ message }: SdkUserMessage): {
  text: string;
  images: InlineImage[];
} {
  const images: InlineImage[] = [];
  let text = '';
  for (const block of toBlocks(message.content)) {
    if (block.type === 'text') text += block.text;
    if (block.type !== 'image' || block.source.type === 'url') continue;
    const { data, media_type: mimeType } = block.source;
    images.push({ data, mimeType });
  }
  return { text, images };
}

export async function toEnginePrompt(
  message: SdkUserMessage,
  options: ImageOptions,
): Promise<EnginePromptInput> {
  const { text, images } = splitUserMessage(message);
  const input = await prepareEngineModeTurnInput(text, images, options);
  // The text names the files already. OpenCode would turn a link into text that begins with "/".
  return { text: asPlainText(input.promptText ?? text), images: input.images };
}

/** Engines take a leading "/" for a command of their own, and OpenCode answers an unknown one with nothing. */
function asPlainText(text: string): string {
  return /^\s*\//.test(text) ? `${asReminder('The user wrote:')}\n${text}` : text;
}

/** Sends the images inline if the model and the engine can take all of them, and as files otherwise. */
export async function prepareEngineModeTurnInput(
  promptText: string,
  images: readonly InlineImage[],
  { supportsImages, storeImage }: ImageOptions,
): Promise<EngineImageInput> {
  const native = await nativeImageInput(supportsImages ? images : []);
  if (native.images.length === images.length) {
    return { ...native, imageLocations: images.map((_, imageIndex) => ({ imageIndex })) };
  }
  const managed = await managedImageInput(promptText, images, storeImage);
  const imageLocations = managed.resourceLinks.map(({ uri }) => ({ filePath: uri }));
  if (imageLocations.some(({ filePath }) => !filePath)) {
    throw new Error('Engine image material binding is unavailable');
  }
  return { ...managed, imageLocations };
}

async function nativeImageInput(images: readonly InlineImage[]) {
  const accepted = await Promise.all(images.map(toNativeImage));
  return { images: accepted.filter((image) => image !== undefined), resourceLinks: [] };
}

async function managedImageInput(
  promptText: string,
  images: readonly InlineImage[],
  storeImage: ImageOptions['storeImage'],
) {
  const resourceLinks = await Promise.all(
    images.map(async (image) => {
      const uri = await storeImage(image);
      return { uri, name: path.basename(uri), mimeType: image.mimeType };
    }),
  );
  const paths = JSON.stringify(resourceLinks.map(({ uri }) => uri));
  const reminder = asReminder(
    `You cannot see the pictures of this message. To learn what they show, call nuvikwork_media_read with these files: ${paths}. ` +
      'Do not read them with another tool or guess what they show. If the call fails, tell the user that you cannot see them.',
  );
  const text = promptText.replaceAll(/<user-pasted-image\s+file="[^"]*"\s*\/>/g, '');
  return { promptText: `${text}\n\n${reminder}`, images: [], resourceLinks };
}

/** Returns the image with its real type, or undefined if an engine would refuse it. */
async function toNativeImage({ data }: InlineImage): Promise<InlineImage | undefined> {
  const { maxImageBytes, maxDimension, maxPixels } = OPENCODE_NATIVE_IMAGE_LIMITS;
  if (data.length > Math.ceil(maxImageBytes / 3) * 4 || data.length % 4 !== 0) return undefined;
  if (/[^A-Za-z0-9+/]/.test(data.replace(/==?$/, ''))) return undefined;
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length > maxImageBytes) return undefined;
  const { type = '', width = 0, height = 0 } = (await readPicture('pictureSize', bytes, {})) ?? {};
  const mimeType = commonImageTypes[type];
  const fits =
    Math.min(width, height) > 0 &&
    Math.max(width, height) <= maxDimension &&
    width * height <= maxPixels;
  return mimeType && fits ? { data, mimeType } : undefined;
}
