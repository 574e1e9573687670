import path from 'node:path';
import { content as toContent } from '#shared/model-api/format-mapping.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { PreparedMedia } from './prepare-media.ts';

export interface MediaRoute {
  apiProtocol: ModelApiFormat;
  modelId: string;
  requestOverrides?: Readonly<Record<string, unknown>>;
}

export interface MediaModelRequest {
  protocol: ModelApiFormat;
  body: Record<string, unknown>;
}

interface Question {
  route: MediaRoute;
  prompt: string;
  maxTokens: number;
}

/** Extraction should be repeatable. */
const defaultAudioVideoOverrides = { temperature: 0 };

export function createImageModelRequest(
  question: Question & { images: readonly PreparedMedia[] },
): MediaModelRequest {
  const { route, images, prompt, maxTokens } = question;
  const { apiProtocol: protocol, modelId, requestOverrides } = route;
  const isResponses = protocol === 'openai_responses';
  const content = [
    ...images.map((image) => toImagePart(image, protocol)),
    toContent({ type: 'text', text: prompt }, protocol),
  ];
  const body = {
    [findTokenLimitKey(route)]: maxTokens,
    ...requestOverrides,
    model: modelId,
    [isResponses ? 'input' : 'messages']: [{ role: 'user', content }],
    stream: false,
  };
  return { protocol, body };
}

export function createAudioVideoModelRequest(
  question: Question & { media: readonly PreparedMedia[] },
): MediaModelRequest {
  const { route, media, prompt, maxTokens } = question;
  if (route.apiProtocol !== 'openai') {
    throw new Error(
      'Audio and video understanding requires an OpenAI chat completions model route',
    );
  }
  const content = [...media.map(toChatPart), { type: 'text', text: prompt }];
  const body = {
    max_tokens: maxTokens,
    modalities: ['text'],
    ...defaultAudioVideoOverrides,
    ...route.requestOverrides,
    model: route.modelId,
    messages: [{ role: 'user', content }],
    stream: false,
  };
  return { protocol: 'openai', body };
}

function findTokenLimitKey({ apiProtocol, requestOverrides = {} }: MediaRoute): string {
  if (apiProtocol === 'openai_responses') return 'max_output_tokens';
  const isModern = apiProtocol === 'openai' && !('max_tokens' in requestOverrides);
  return isModern ? 'max_completion_tokens' : 'max_tokens';
}

function toImagePart({ url, mimeType }: PreparedMedia, protocol: ModelApiFormat): object {
  const source = { type: 'base64', mediaType: mimeType, data: base64Of(url) } as const;
  return toContent({ type: 'image', source }, protocol);
}

function toChatPart({ kind, url, source }: PreparedMedia): object {
  if (kind === 'image') return { type: 'image_url', image_url: { url } };
  if (kind === 'video') return { type: 'video_url', video_url: { url } };
  const format = path.extname(source).slice(1).toLowerCase();
  return { type: 'input_audio', input_audio: { data: base64Of(url), format } };
}

function base64Of(dataUrl: string): string {
  return dataUrl.slice(dataUrl.indexOf(',') + 1);
}
