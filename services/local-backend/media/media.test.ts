import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { mediaServerPath, mediaTasksPath } from '#shared/media-service.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startServer } from '#test/http-servers.ts';
import { startTestBackend } from '../test-backend.ts';

interface Task {
  task_info: { id: string; status: string; error?: string };
  artifacts: string[];
}

const picture = (text: string) => `data:image/png;base64,${btoa(text)}`;
const edited = { data: [{ b64_json: btoa('output') }] };

/** Connects a media server that gives `answers` in order: a status code, raw content or JSON. */
async function connectServer(answers: (number | string | object)[]) {
  const received: unknown[] = [];
  const port = await startServer((incoming, outgoing) => {
    const { url, headers } = incoming;
    if (url === '/v1/models') return void outgoing.end();
    if (headers.authorization !== 'Bearer plum') return void outgoing.writeHead(401).end();
    void buffer(incoming).then(async (body) => {
      received.push({ url, ...(await readFields(body, headers['content-type'])) });
      const answer = answers.shift();
      if (typeof answer === 'number') outgoing.writeHead(answer).end();
      else outgoing.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
    });
  });
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const request = (path: string, method = 'GET', body?: object, token = accessToken) =>
    backend.fetch(new URL(path, serviceOrigins.models), {
      method,
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });
  const models = { imageModel: 'painter', speechModel: 'speaker', videoModel: 'filmer' };
  const server = { url: `http://127.0.0.1:${port}`, apiKey: 'plum', ...models };
  await request(mediaServerPath, 'PUT', { server });
  const generate = async (route: string, body: object): Promise<Task> => {
    const accepted = await request(`/vendors/nuvikwork/v1/${route}`, 'POST', body);
    const { id } = ((await accepted.json()) as Task).task_info;
    const readEnded = async (): Promise<Task> => {
      const task = (await (await request(`${mediaTasksPath}/${id}`)).json()) as Task;
      expect(task.task_info.status).not.toBe('processing');
      return task;
    };
    return vi.waitFor(readEnded, { timeout: 25_000, interval: 100 });
  };
  return { backend, received, request, generate };
}

async function readFields(body: Buffer, type = ''): Promise<object> {
  if (!type.startsWith('multipart/')) return JSON.parse(body.toString() || '{}') as object;
  const fields: Record<string, string> = {};
  const form = await new Response(new Uint8Array(body), {
    headers: { 'content-type': type },
  }).formData();
  for (const [name, value] of form) {
    const text = typeof value === 'string' ? value : `${value.name}:${await value.text()}`;
    fields[name] = name in fields ? `${fields[name]} ${text}` : text;
  }
  return fields;
}

test.each([
  {
    route: 'image-model-a/edit',
    body: { prompt: 'Bluer', images: [picture('a'), picture('b')], mask_image: picture('m'), n: 1 },
    answers: [edited],
    forwarded: [
      {
        url: '/v1/images/edits',
        model: 'painter',
        prompt: 'Bluer',
        n: '1',
        'image[]': 'image.png:a image.png:b',
        mask: 'image.png:m',
      },
    ],
  },
  {
    route: 'speech-model-a/speech',
    body: { prompt: 'Hello', voice_setting: { voice_id: 'ann' }, audio_setting: { format: 'wav' } },
    answers: ['output'],
    forwarded: [
      {
        url: '/v1/audio/speech',
        model: 'speaker',
        input: 'Hello',
        voice: 'ann',
        response_format: 'wav',
      },
    ],
  },
  {
    route: 'video-model-a/image-to-video',
    body: { prompt: 'Waves', duration: 4, image: picture('a') },
    answers: [{ id: 'v', status: 'queued' }, 503, { id: 'v', status: 'completed' }, 'output'],
    forwarded: [
      {
        url: '/v1/videos',
        model: 'filmer',
        prompt: 'Waves',
        seconds: '4',
        input_reference: 'image.png:a',
      },
      { url: '/v1/videos/v' },
      { url: '/v1/videos/v' },
      { url: '/v1/videos/v/content' },
    ],
  },
])(
  'forwards $route, and gives the output only to its owner',
  async ({ route, body, answers, forwarded }) => {
    const { backend, received, request, generate } = await connectServer(answers);
    const [output = ''] = (await generate(route, body)).artifacts;
    expect(received).toEqual(forwarded);
    expect(await (await request(output)).text()).toBe('output');
    const other = backend.signIn(backend.accounts.identities[1]);
    expect((await request(output, 'GET', undefined, other.accessToken)).status).toBe(404);
  },
  40_000,
);

test('a task that cannot be carried out as asked fails with the reason', async () => {
  const { generate } = await connectServer([
    429,
    { data: [{ url: 'http://127.0.0.1:1/private.png' }] },
    { id: 'v', status: 'failed', error: { message: 'Too dark' } },
  ]);
  const failures = [
    ['image-model-a/generation', {}, 'The media server answered 429'],
    ['image-model-a/generation', {}, 'is on this computer or its local network'],
    ['image-model-a/edit', { images: ['https://example.com/a.png'] }, 'takes images as files'],
    ['video-model-a/text-to-video', { resolution: '4k' }, 'cannot set resolution'],
    ['video-model-a/text-to-video', {}, 'Too dark'],
  ] as const;
  for (const [route, options, reason] of failures) {
    const { task_info } = await generate(route, { prompt: 'Night', ...options });
    expect(task_info).toMatchObject({ status: 'failed', error: expect.stringContaining(reason) });
  }
}, 40_000);
