import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { sanitizeFileName } from '#main/lib/app-connectors/worker-kit/file-names.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';

const log = createCategoryLogger('RemoteControl');

interface InboundImage {
  base64Data: string;
  mediaType: string;
}

interface InboundDocument extends InboundImage {
  filename: string;
  /** In bytes. */
  size: number;
}

interface SavedDocument {
  filename: string;
  mediaType: string;
  size: number;
  filePath: string;
}

interface InboundUserContent {
  text: string;
  images: InboundImage[];
  documents: InboundDocument[];
}

/** Returns what the user has written and attached on a remote client. It is empty for any other event. */
export function extractInboundUserContent(envelope: { payload?: unknown }): InboundUserContent {
  const { type, message } = isRecord(envelope.payload) ? envelope.payload : {};
  const isUserMessage = type === 'user' || type === 'user.message';
  if (!isUserMessage || !isRecord(message) || message.role !== 'user')
    return { text: '', images: [], documents: [] };
  const { content } = message;
  const images = extractImages(content);
  const text = readText(content);
  return {
    text: images.length > 0 ? withoutImagePlaceholders(text) : text,
    images,
    documents: extractDocuments(content),
  };
}

export function extractImages(content: unknown): InboundImage[] {
  return readSources(content, 'image').flatMap(({ source }) => {
    const { data } = source;
    if (typeof data !== 'string' || data === '') return [];
    return { base64Data: data, mediaType: readMediaType(source) ?? 'image/png' };
  });
}

export function extractDocuments(content: unknown): InboundDocument[] {
  return readSources(content, 'document').flatMap(({ block, source }) => {
    const base64Data = toTrimmedText(source.data);
    if (source.type !== 'base64' || base64Data === '') return [];
    return {
      base64Data,
      mediaType: readMediaType(source) ?? 'application/octet-stream',
      filename: toTrimmedText(block.title) || toTrimmedText(block.filename) || 'attachment',
      size: Buffer.from(base64Data, 'base64').length,
    };
  });
}

/** Saves the documents among the task's uploads, each in a directory of its own. One that fails is left out. */
export async function persistInboundDocuments(
  chatId: string,
  documents: readonly Omit<InboundDocument, 'size'>[],
  workspaces: Pick<typeof chatWorkspaces, 'prepareUploadsDirectory'> = chatWorkspaces,
): Promise<SavedDocument[]> {
  const saved: SavedDocument[] = [];
  for (const { base64Data, mediaType, ...document } of documents) {
    const filename = sanitizeFileName(document.filename);
    try {
      const uploads = await workspaces.prepareUploadsDirectory(chatId);
      const directory = path.join(uploads, `remote-${randomUUID()}`);
      await mkdir(directory);
      const filePath = path.join(directory, filename);
      const bytes = Buffer.from(base64Data, 'base64');
      await writeFile(filePath, bytes);
      const { length: size } = bytes;
      log.info('Saved remote document to uploads', { chatId, filename, mediaType, size });
      saved.push({ filename, mediaType, size, filePath });
    } catch (error) {
      log.warn('Failed to save remote document', { chatId, error: errorMessage(error) });
    }
  }
  return saved;
}

function readSources(content: unknown, type: 'image' | 'document') {
  if (!Array.isArray(content)) return [];
  return content
    .filter(isRecord)
    .flatMap((block) =>
      block.type === type && isRecord(block.source) ? { block, source: block.source } : [],
    );
}

function readMediaType({ media_type, mediaType }: Record<string, unknown>): string | undefined {
  return [media_type, mediaType].find(
    (type): type is string => typeof type === 'string' && type !== '',
  );
}

function readText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .filter(isRecord)
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : []))
    .join('\n');
}

/** The text names each picture where the user has put it. */
function withoutImagePlaceholders(text: string): string {
  return findMentionTokens(text)
    .filter(({ kind }) => kind === 'image')
    .reduceRight((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), text)
    .trim();
}
