import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { extension } from 'mime-types';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readStatusCode } from '../connection/client-log.ts';
import type {
  WhatsAppLibrary,
  WhatsAppMessage,
  WhatsAppSocket,
} from '../library/whatsapp-library.ts';

interface Deps {
  library: Pick<WhatsAppLibrary, 'downloadMediaMessage'>;
  mediaDirectory: string;
  log: CategoryLogger;
}

/** WhatsApp keeps files for some weeks. */
const expiredCodes = [404, 410];
const unknownType = 'application/octet-stream';
const reuploadTimeoutMs = 60_000;
const largestFileBytes = 100 * 1024 * 1024;

/** Saves the file of a message. Returns undefined if that fails, so that the message goes on without it. */
export async function downloadInboundMedia(
  { library, mediaDirectory, log }: Deps,
  message: WhatsAppMessage,
  mimeType: string | undefined,
  socket: Pick<WhatsAppSocket, 'updateMediaMessage'>,
): Promise<{ path: string; mimeType: string } | undefined> {
  try {
    assertOnWhatsApp(message);
    // The client waits for the phone without a limit, and the conversation's next messages with it.
    const reuploadRequest = async (expired: WhatsAppMessage): Promise<WhatsAppMessage> => {
      const update = () => socket.updateMediaMessage(expired);
      const renewed = await withDeadline(reuploadTimeoutMs, update);
      assertOnWhatsApp(renewed);
      return renewed;
    };
    const download = (it: WhatsAppMessage): Promise<unknown> => {
      const context = { reuploadRequest, maxBytes: largestFileBytes };
      return library.downloadMediaMessage(it, 'buffer', {}, context);
    };
    const bytes = await download(message).catch(async (error: unknown) => {
      // The client does not recognise its own error, and so never asks the sender's phone itself.
      if (!expiredCodes.includes(readStatusCode(error) ?? 0)) throw error;
      return download(await reuploadRequest(message));
    });
    if (!Buffer.isBuffer(bytes) || bytes.length === 0) {
      log.warn('Downloaded media is empty or invalid');
      return undefined;
    }
    await mkdir(mediaDirectory, { recursive: true, mode: 0o700 });
    const file = path.join(mediaDirectory, `${randomUUID()}${getExtensionForMime(mimeType)}`);
    await writeFile(file, bytes, { flag: 'wx', mode: 0o600 });
    return { path: file, mimeType: mimeType || unknownType };
  } catch (error) {
    log.warn('Failed to download media', { error: errorMessage(error) });
    return undefined;
  }
}

/** The sender names the address of the file, which could lead into the user's network. */
function assertOnWhatsApp({ message }: WhatsAppMessage): void {
  for (const content of Object.values(message ?? {}).filter(isRecord)) {
    const { url, directPath, thumbnailDirectPath } = content;
    const address = url || 'https://mmg.whatsapp.net';
    const { protocol, hostname } = new URL(typeof address === 'string' ? address : '');
    const isOurs = protocol === 'https:' && hostname.endsWith('.whatsapp.net');
    const paths = [directPath, thumbnailDirectPath].filter(Boolean);
    // The client appends the path to the name of the server.
    if (!isOurs || !paths.every((value) => String(value).startsWith('/'))) {
      throw new Error('The file is not on a server of WhatsApp');
    }
  }
}

function getExtensionForMime(mimeType = unknownType): string {
  return `.${extension(mimeType) || 'bin'}`;
}
