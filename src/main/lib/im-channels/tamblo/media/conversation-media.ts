import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getAccessToken, getOapiAccessToken } from '../api/access-tokens.ts';
import type { TambloRequest } from '../api/requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { driveFirstGate } from '../drive/drive-first-gate.ts';
import { uploadFileToConversationDrive } from '../drive/conversation-drive.ts';
import { sendProactiveMarkdown } from '../runtime/markdown-transports.ts';
import {
  cardTargetOf,
  type TambloReplyContext,
  usableWebhook,
  userIdOf,
} from '../runtime/reply-context.ts';
import { extractAudioDuration } from './audio-duration.ts';
import {
  fileTypeOf,
  formatDuration,
  sendAudioMessage,
  sendFileMessage,
  sendImageProactive,
  sendMediaProactive,
  type SentFile,
} from './media-messages.ts';
import { type UploadKind, uploadMediaToTamblo } from './media-upload.ts';

interface Deps {
  config: TambloChannelConfig;
  context: TambloReplyContext;
  request: TambloRequest;
  log: CategoryLogger;
  /** Returns the real path of a file that the chat may receive. Throws for any other. */
  resolveFile: (file: string) => Promise<string>;
  /** The files that have arrived with this message, also at an earlier attempt to deliver it. */
  arrived: Set<string>;
  isDriveFirst?: () => boolean;
}

/** "refused" by the platform, or "failed" before that, for example because the chat may not receive the file. */
export type MediaResult = 'sent' | 'refused' | 'failed';

/** Sends files of this computer to one conversation. It never throws, but remembers what could not be sent. */
export class ConversationMedia {
  readonly #deps: Deps;
  readonly #uploads = new Map<string, Promise<string | undefined>>();
  readonly #failed = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The names of the files that could not be sent. */
  get failedFiles(): string[] {
    return Array.from(this.#failed);
  }

  /** Returns whether the file exists and the chat may receive it. */
  isDeliverable(file: string): Promise<boolean> {
    return this.#deps.resolveFile(file).then(
      () => true,
      () => false,
    );
  }

  /** Uploads a file once and returns its reference, or undefined if it may not or cannot be uploaded. */
  async upload(file: string, kind: UploadKind): Promise<string | undefined> {
    try {
      const reference = await this.#uploadOnce(file, kind);
      if (!reference) this.#failed.add(path.basename(file));
      return reference;
    } catch (error) {
      this.#reportFailure(file, error);
      return undefined;
    }
  }

  /** Sends a file as a message of its own. */
  async send(type: ChannelMediaType, file: string, fileName?: string): Promise<MediaResult> {
    const { arrived } = this.#deps;
    if (arrived.has(file)) return 'sent';
    const sent: SentFile = { fileName: path.basename(fileName || file) };
    try {
      if (await this.#send(type, file, sent)) {
        arrived.add(file);
        return 'sent';
      }
      this.#failed.add(path.basename(file));
      return 'refused';
    } catch (error) {
      this.#reportFailure(file, error);
      return 'failed';
    }
  }

  #send(type: ChannelMediaType, file: string, sent: SentFile): Promise<boolean> {
    switch (type) {
      case 'image':
        return this.#sendImage(file);
      case 'audio':
        return this.#sendAudio(file, sent);
      case 'video':
      case 'file':
        return this.#sendFile(file, sent);
    }
  }

  #uploadOnce(file: string, kind: UploadKind): Promise<string | undefined> {
    const key = `${kind}:${file}`;
    const upload = this.#uploads.get(key) ?? this.#upload(file, kind);
    this.#uploads.set(key, upload);
    return upload;
  }

  async #upload(file: string, kind: UploadKind): Promise<string | undefined> {
    const { config, log, request, resolveFile } = this.#deps;
    const allowed = await resolveFile(file);
    const token = await getOapiAccessToken(config);
    if (token) return uploadMediaToTamblo(allowed, kind, token, log, request);
    log.warn('No oapiToken, skipping image post-processing');
    return undefined;
  }

  async #sendImage(file: string): Promise<boolean> {
    const { config, context, log, request } = this.#deps;
    const reference = await this.#uploadOnce(file, 'image');
    if (!reference) return false;
    return sendImageProactive(config, cardTargetOf(context), reference, log, request);
  }

  async #sendAudio(file: string, sent: SentFile): Promise<boolean> {
    const { log } = this.#deps;
    // Other recordings can only be sent as files.
    const mediaId = await this.#uploadOnce(file, 'voice');
    if (!mediaId) return this.#sendFile(file, sent);
    const duration = await extractAudioDuration(await this.#deps.resolveFile(file), log);
    const webhook = this.#webhook;
    if (webhook) {
      const transport = await this.#openTransport();
      return (await sendAudioMessage(webhook, mediaId, duration, transport)).ok;
    }
    const msgParam = { mediaId, duration: formatDuration(duration) };
    return this.#sendProactively({ msgKey: 'sampleAudio', msgParam });
  }

  async #sendFile(file: string, sent: SentFile): Promise<boolean> {
    const { isDriveFirst = driveFirstGate.get } = this.#deps;
    if (isDriveFirst() && (await this.#shareThroughDrive(file, sent))) return true;
    const mediaId = await this.#uploadOnce(file, 'file');
    // The Drive also takes files that are too large for a message.
    if (!mediaId) return !isDriveFirst() && (await this.#shareThroughDrive(file, sent));
    const webhook = this.#webhook;
    if (webhook) {
      return (await sendFileMessage(webhook, sent, mediaId, await this.#openTransport())).ok;
    }
    const { fileName } = sent;
    const msgParam = { mediaId, fileName, fileType: fileTypeOf(fileName) };
    return this.#sendProactively({ msgKey: 'sampleFile', msgParam });
  }

  async #shareThroughDrive(file: string, { fileName }: SentFile): Promise<boolean> {
    const { config, context, log } = this.#deps;
    const filePath = await this.#deps.resolveFile(file);
    try {
      const transport = await this.#openTransport();
      const { url } = await uploadFileToConversationDrive({
        ...transport,
        filePath,
        fileName,
        userId: userIdOf(context),
        openConversationId: context.conversationId ?? '',
        cacheScope: config.clientId,
      });
      const robotCode = config.robotCode ?? config.clientId;
      const link = `[${fileName.replace(/[[\]]/g, '')}](${url})`;
      const sender = { ...transport, robotCode };
      return (await sendProactiveMarkdown(cardTargetOf(context), link, sender)).ok;
    } catch (error) {
      log.warn('Failed to share a file through the Drive', { error: errorMessage(error) });
      return false;
    }
  }

  #sendProactively(message: Parameters<typeof sendMediaProactive>[2]): Promise<boolean> {
    const { config, context, log, request } = this.#deps;
    return sendMediaProactive(config, cardTargetOf(context), message, log, request);
  }

  /** Answers that go out as cards do not use the webhook, and their files follow them. */
  get #webhook(): string | undefined {
    const { config, context } = this.#deps;
    return config.messageType === 'card' ? undefined : usableWebhook(context, config.endpoints);
  }

  async #openTransport() {
    const { config, log, request } = this.#deps;
    const { clientId, clientSecret, endpoints } = config;
    const accessToken = await getAccessToken(clientId, clientSecret, log, endpoints);
    return { accessToken, log, request };
  }

  #reportFailure(file: string, error: unknown): void {
    const name = path.basename(file);
    this.#failed.add(name);
    const reason = errorCode(error) ?? errorMessage(error);
    this.#deps.log.warn('File was not sent to the chat', { name, reason });
  }
}
