import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { extension } from 'mime-types';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import type { FeishuApi } from './feishu-api.ts';

/** The platform's own limit for files of messages is 100 MB. */
const maxBytes = 100 * 1024 * 1024;
const downloadTimeoutMs = 120_000;
const unknownType = 'application/octet-stream';

interface DownloadOptions {
  directory: string;
  /** The platform keeps pictures apart from all other files. */
  type?: 'image' | 'file';
  /** Gives the file its extension if the platform names no type. */
  fileName?: string;
}

/** Downloads a file of a message. Returns null if that fails. */
export async function downloadMedia(
  api: FeishuApi,
  messageId: string,
  fileKey: string,
  { directory, type = 'file', fileName = '' }: DownloadOptions,
): Promise<{ path: string; mimeType: string } | null> {
  const resource = `${encodeURIComponent(messageId)}/resources/${encodeURIComponent(fileKey)}`;
  try {
    const response = await api.call(`/im/v1/messages/${resource}?type=${type}`, {
      timeoutMs: downloadTimeoutMs,
    });
    if (!response.ok) {
      api.log.warn('Feishu media download failed', { status: response.status });
      return null;
    }
    const mimeType = response.headers.get('content-type') ?? unknownType;
    const file = path.join(
      directory,
      `${api.brand}_${randomUUID()}${extensionOf(mimeType, fileName)}`,
    );
    await downloadToFile(response, file, { maxBytes });
    return { path: file, mimeType };
  } catch (error) {
    api.log.warn('Media download error', error);
    return null;
  }
}

function extensionOf(mimeType: string, fileName: string): string {
  const [bareType] = mimeType.split(';', 1);
  const known = bareType !== unknownType && extension(mimeType);
  if (known) return `.${known}`;
  const own = path.extname(fileName);
  return /^\.\w{1,10}$/.test(own) ? own : '.bin';
}
