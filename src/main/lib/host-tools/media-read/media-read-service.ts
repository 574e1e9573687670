import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import {
  createAudioVideoModelRequest,
  createImageModelRequest,
  type MediaModelRequest,
  type MediaRoute,
} from './model-requests.ts';
import { type PreparedMedia, prepareLocalMedia, prepareRemoteMedia } from './prepare-media.ts';

export type MediaCall = Pick<
  HostToolCall,
  'chatId' | 'subChatId' | 'turnId' | 'signal' | 'admitAddress'
>;

/** A model, together with the way to reach it. */
export interface MediaModel {
  route: MediaRoute;
  ask: (request: MediaModelRequest) => Promise<{ text: string; truncated: boolean }>;
}

interface Deps {
  getWorkspaceRoots: (chatId: string) => string[];
  resolveImageModel: (call: MediaCall) => Promise<MediaModel>;
  resolveAudioVideoModel: (call: MediaCall) => Promise<MediaModel>;
  /** Returns undefined if the conversation uses the user's own server, because no other one may get its files. */
  getDefaultOmniModel: (call: MediaCall) => MediaModel | undefined;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

export interface MediaQuestion {
  files: readonly string[];
  prompt: string;
  maxTokens: number;
}

/** Encoded as base64, this much still fits into the 32 MB that model servers accept. */
const maxRequestBytes = 22 * 1024 * 1024;

/** Asks a multimodal model about images, audio and video. */
export class MediaReadService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async read({ files, ...question }: MediaQuestion, call: MediaCall): Promise<string> {
    const media = await this.#prepare(files, call);
    const hasOnlyImages = media.every(({ kind }) => kind === 'image');
    const { route, ask } = await (hasOnlyImages
      ? this.#deps.resolveImageModel(call)
      : this.#resolveAudioVideoModel(call));
    const { text, truncated } = await ask(
      hasOnlyImages
        ? createImageModelRequest({ ...question, route, images: media })
        : createAudioVideoModelRequest({ ...question, route, media }),
    );
    if (text.trim() === '') throw new Error('The model returned no text');
    return truncated ? `${text}\n[The answer reached max_tokens]` : text;
  }

  async #prepare(files: readonly string[], call: MediaCall): Promise<PreparedMedia[]> {
    const { getWorkspaceRoots, fetch } = this.#deps;
    const roots = getWorkspaceRoots(call.chatId);
    const media: PreparedMedia[] = [];
    for (const file of files) {
      const isUrl = /^[a-z]{2,}:\/\//i.test(file);
      media.push(
        await (isUrl
          ? prepareRemoteMedia(file, { ...call, fetch })
          : prepareLocalMedia(file, roots)),
      );
      if (media.reduce((sum, { byteLength }) => sum + byteLength, 0) > maxRequestBytes) {
        throw new Error('The files are too large together. Read them in several calls');
      }
    }
    return media;
  }

  async #resolveAudioVideoModel(call: MediaCall): Promise<MediaModel> {
    const { resolveAudioVideoModel, getDefaultOmniModel, log } = this.#deps;
    try {
      return await resolveAudioVideoModel(call);
    } catch (error) {
      call.signal.throwIfAborted();
      const model = getDefaultOmniModel(call);
      if (!model) throw error;
      log.warn(
        'Media read audio video subtask route unavailable, using desktop default omni model',
      );
      return model;
    }
  }
}
