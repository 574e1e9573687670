import { expect, test } from 'vitest';
import {
  getImageCapability,
  isManagedEndpointAvailable,
  type MediaKind,
  normalizeCapabilityModel,
} from './capabilities.ts';
import { MediaGenerationGatewayError, readMediaHttpError } from './errors.ts';
import { resolveMediaUrl } from './gateway/maas-gateway.ts';
import { buildMediaRequest } from './requests.ts';

const build = (kind: MediaKind, input: object) =>
  buildMediaRequest(kind, { prompt: 'A cat', ...input }, () => true);

test.each<[MediaKind, object, string]>([
  ['image', { model: ' AUTO ', size: '1040x1040' }, 'image-model-a/generation'],
  ['image', { aspect_ratio: '16:9', images: ['a.png'] }, 'image-model-b/edit'],
  ['video', { model: 'BRISKO', image: 'a.png' }, 'brisko-1.0/image-to-video'],
  ['music', {}, 'music-model-a/generation'],
])('%s with %j goes to %s', (kind, input, route) => {
  expect(build(kind, input).endpoint.apiPath).toContain(route);
});

test.each<[MediaKind, object, string]>([
  [
    'image',
    { model: 'other' },
    'Unsupported image model: other (supported: image-model-a, image-model-b)',
  ],
  [
    'image',
    { model: 'image-model-a', size: '1024x3840', web_search: true },
    'parameters: size, web_search',
  ],
  ['image', { images: [' '] }, 'images must contain only non-empty strings'],
  ['image', { prompt: '猫'.repeat(11_000) }, 'prompt exceeds 32000 UTF-8 bytes'],
  ['video', { duration: 60 }, 'Unsupported video parameters: duration'],
])('a bad %s request is refused (%#)', (kind, input, message) => {
  expect(() => build(kind, input)).toThrow(message);
});

test('a locked capability ignores the request and admits only its own endpoints', () => {
  const locked = { ...getImageCapability(), defaultModel: 'nuvikwork/image-model-b' };
  const admits = (modelName: string) =>
    isManagedEndpointAvailable(
      { outputType: 'image', modelId: `nuvikwork/${modelName}`, modelName },
      () => locked,
    );
  expect(normalizeCapabilityModel('image', locked, 7)).toBe('image-model-b');
  expect([admits('image-model-a'), admits('image-model-b')]).toEqual([false, true]);
});

test('the token goes only to a plain, secure address', () => {
  expect(resolveMediaUrl('https://a.test/api/v1/', '/vendors/x').href).toBe(
    'https://a.test/api/vendors/x',
  );
  for (const base of ['http://a.test', 'https://a.test/?key=1', 'https://user@a.test']) {
    expect(() => resolveMediaUrl(base, '/vendors/x')).toThrow('Invalid MaaS media base URL');
  }
});

test('upstream errors are bounded, and only passing ones may be retried', async () => {
  const read = (title: string) =>
    readMediaHttpError(Response.json({ task_info: { error: { title } } }));
  expect(await read('no '.repeat(200))).toMatchObject({
    title: expect.stringMatching(/^.{511}…$/),
    truncated: true,
  });
  expect(await read('no '.repeat(30_000))).toBeUndefined();
  const isRetryable = (status: number, body = {}) =>
    new MediaGenerationGatewayError(status, body).retryable;
  expect([isRetryable(429), isRetryable(400), isRetryable(503, { code: 112 })]).toEqual([
    true,
    false,
    false,
  ]);
});
