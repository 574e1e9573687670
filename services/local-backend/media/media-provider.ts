import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { MediaServer, MediaStatus } from '#shared/media-service.ts';

type Request = Record<string, unknown>;
/** A server, and the way to reach it. */
type ReachableServer = MediaServer & {
  fetch: typeof fetch;
  /** Reaches only public addresses. */
  fetchPublic: (url: string, init: RequestInit) => Promise<Response>;
};
type Generate = (
  server: ReachableServer,
  request: Request,
  signal: AbortSignal,
) => Promise<Buffer[]>;

const videoPollMs = 3000;
const imagesSchema = z.object({
  data: z.array(z.object({ b64_json: z.string().nullish(), url: z.string().nullish() })),
});
const videoSchema = z.object({ id: z.string(), status: z.string(), error: z.unknown().optional() });

/** Lists the gateway routes that a server can serve, each with the model that it needs. */
const operations: [route: string, model: keyof MediaServer, generate: Generate][] = [
  ['/vendors/nuvikwork/v1/image-model-a/generation', 'imageModel', generateImages],
  ['/vendors/nuvikwork/v1/image-model-a/edit', 'imageModel', generateImages],
  ['/vendors/nuvikwork/v1/speech-model-a/speech', 'speechModel', generateSpeech],
  ['/vendors/nuvikwork/v1/video-model-a/text-to-video', 'videoModel', generateVideo],
  ['/vendors/nuvikwork/v1/video-model-a/image-to-video', 'videoModel', generateVideo],
];

export function listOperations(server: MediaServer | null | undefined): Map<string, Generate> {
  return new Map(
    operations
      .filter(([, model]) => server?.[model])
      .map(([route, , generate]) => [route, generate]),
  );
}

/** Checks the address and the key without generating anything. Servers without a model list pass. */
export async function tryServer(
  server: Omit<ReachableServer, 'fetchPublic'>,
): Promise<MediaStatus['failure']> {
  const response = await send(server, 'models', { signal: AbortSignal.timeout(10_000) }).catch(
    () => undefined,
  );
  await response?.body?.cancel();
  if (!response) return 'unreachable';
  return response.status === 401 || response.status === 403 ? 'refused' : undefined;
}

async function generateImages(
  server: ReachableServer,
  request: Request,
  signal: AbortSignal,
): Promise<Buffer[]> {
  const { images, mask_image: mask, ...options } = request;
  const fields = { ...options, model: server.imageModel };
  const response = Array.isArray(images)
    ? await call(
        server,
        'images/edits',
        signal,
        toForm(fields, { [images.length > 1 ? 'image[]' : 'image']: images, mask }),
      )
    : await call(server, 'images/generations', signal, fields);
  const outputs = imagesSchema.parse(await response.json()).data.map(async ({ b64_json, url }) => {
    if (b64_json) return Buffer.from(b64_json, 'base64');
    // The server may name its own files, and those on the web, but nothing else in the user's network.
    const isOwn = URL.parse(url ?? '')?.origin === new URL(server.url).origin;
    const get = isOwn ? server.fetch : server.fetchPublic;
    return readBytes(await requireOk(await get(url ?? '', { signal, redirect: 'error' })));
  });
  return Promise.all(outputs);
}

async function generateSpeech(
  server: ReachableServer,
  request: Request,
  signal: AbortSignal,
): Promise<Buffer[]> {
  const { voice_id: voice = 'alloy', speed } = fieldsOf(request.voice_setting);
  const { format } = fieldsOf(request.audio_setting);
  const body = {
    model: server.speechModel,
    input: request.prompt,
    voice,
    speed,
    response_format: format,
  };
  return [await readBytes(await call(server, 'audio/speech', signal, body))];
}

async function generateVideo(
  server: ReachableServer,
  request: Request,
  signal: AbortSignal,
): Promise<Buffer[]> {
  const { prompt, duration: seconds, image, ...others } = request;
  // Ignoring an option would deliver, and bill, a video that was not asked for.
  if (Object.keys(others).length > 0)
    throw new Error(`This server cannot set ${Object.keys(others).join(', ')}`);
  const form = toForm({ model: server.videoModel, prompt, seconds }, { input_reference: image });
  let video = videoSchema.parse(await (await call(server, 'videos', signal, form)).json());
  const path = `videos/${encodeURIComponent(video.id)}`;
  while (video.status === 'queued' || video.status === 'in_progress') {
    await delay(videoPollMs, signal);
    // The video is being billed already, so a transient failure must not abandon it. The signal ends the wait.
    const response = await send(server, path, { signal }).catch(() => undefined);
    if (!response || response.status === 429 || response.status >= 500)
      await response?.body?.cancel();
    else video = videoSchema.parse(await (await requireOk(response)).json());
  }
  if (video.status !== 'completed')
    throw new Error(describeError(video.error) ?? `The video is ${video.status}`);
  return [await readBytes(await call(server, `${path}/content`, signal))];
}

async function call(
  server: ReachableServer,
  path: string,
  signal: AbortSignal,
  body?: FormData | Request,
) {
  if (!body) return requireOk(await send(server, path, { signal }));
  const content =
    body instanceof FormData
      ? { body }
      : { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } };
  return requireOk(await send(server, path, { method: 'POST', signal, ...content }));
}

function send(
  server: Omit<ReachableServer, 'fetchPublic'>,
  path: string,
  init: RequestInit,
): Promise<Response> {
  const { url, apiKey } = server;
  const address = new URL(url);
  address.pathname = `${address.pathname.replace(/(?<!\/)\/+$/, '') || '/v1'}/${path}`;
  const headers = new Headers(init.headers);
  if (apiKey) headers.set('authorization', `Bearer ${apiKey}`);
  // A redirect would carry the request to another server.
  return server.fetch(address, { ...init, headers, redirect: 'error' });
}

async function requireOk(response: Response): Promise<Response> {
  if (response.ok) return response;
  const words = describeError(fieldsOf(parseJson(await response.text())).error);
  throw new Error(`The media server answered ${response.status}${words ? `: ${words}` : ''}`);
}

/** `files` holds data URIs, or lists of them. */
function toForm(fields: Request, files: Request): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    if (typeof value === 'string' || typeof value === 'number') form.set(name, String(value));
  }
  for (const [name, value] of Object.entries(files)) {
    for (const uri of [value ?? []].flat()) {
      const [, type, data] =
        /^data:(image\/\w+);base64,(.*)$/s.exec(typeof uri === 'string' ? uri : '') ?? [];
      if (!type || !data) throw new Error('This server takes images as files, not as addresses');
      form.append(name, new Blob([Buffer.from(data, 'base64')], { type }), type.replace('/', '.'));
    }
  }
  return form;
}

async function readBytes(response: Response): Promise<Buffer> {
  return Buffer.from(await response.arrayBuffer());
}

function describeError(error: unknown): string | undefined {
  const text = isRecord(error) ? error.message : error;
  return typeof text === 'string' ? text : undefined;
}

function fieldsOf(value: unknown): Request {
  return isRecord(value) ? value : {};
}
