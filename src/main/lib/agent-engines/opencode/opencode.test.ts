import { expect, test } from 'vitest';
import { readImageLease } from './image-lease.ts';
import {
  resolveOpenCodeModelCapabilities,
  resolveOpenCodeUpstreamMcpModelAttribution,
} from './model-capabilities.ts';

const now = Date.parse('2030-01-01T00:00:00Z');
const origin = 'https://files.example';
const inMinutes = (minutes: number): number => now + minutes * 60_000;
const link = (minutes: number): string => `${origin}/a?Expires=${inMinutes(minutes) / 1000}`;
const stated = '2030-01-01T00:20:00Z';
const read = (response: object) => readImageLease(response, new Set([origin]), now);

test.for([
  [{ presigned_url: link(10), expires_at: stated }, 10],
  [{ presigned_url: `${link(30)}&X-Security-Token=t`, expires_at: stated }, 20],
  [
    {
      presigned_url: `${origin}/a?Expires=12345678901&x-jupa-date=20300101T000000Z&x-jupa-expires=900`,
    },
    15,
  ],
  [{ presigned_url: link(600) }, 60],
] as const)('the lease of %j lasts %d minutes', ([response, minutes]) => {
  expect(read(response).expiresAt).toBe(inMinutes(minutes));
});

test.for([
  [{ presigned_url: 'a' }, 'invalid_link'],
  [{ presigned_url: link(10).replace('https', 'http') }, 'origin_mismatch'],
  [{ presigned_url: link(10).replace('//', '//user@') }, 'origin_mismatch'],
  [{ presigned_url: `${link(10)}#part` }, 'origin_mismatch'],
  [{ presigned_url: link(5) }, 'invalid_expiry'],
  [{ presigned_url: link(10), expires_at: 'soon' }, 'invalid_expiry'],
  [{ presigned_url: `${link(10)}&security-token=t` }, 'invalid_expiry'],
] as const)('%j is refused as %s', ([response, code]) => {
  expect(() => read(response)).toThrow(expect.objectContaining({ code }));
});

test('routes and attributions need every fact', () => {
  const config = {
    OPENCODE_PROVIDER_NAME: 'p',
    OPENCODE_MODEL: 'm',
    OPENCODE_PROVIDER_BASE_URL: 'u',
  };
  const turn = {
    engineId: 'opencode',
    config,
    strategyId: 'local-inference',
    nativeImageInput: true,
  };
  expect(resolveOpenCodeModelCapabilities(turn)).toEqual({
    uploadRoute: { providerID: 'p', modelID: 'm', baseURL: 'u' },
  });
  expect(resolveOpenCodeModelCapabilities({ ...turn, engineId: 'codex' })).toEqual({});
  const attribute = (hasMixedModels?: boolean) =>
    resolveOpenCodeUpstreamMcpModelAttribution({
      projection: { model: 'm', hasMixedModels },
      expectedModel: 'm',
      attribution: { modelValue: 'M' },
    });
  expect([attribute(false), attribute()]).toEqual([{ model: 'M' }, null]);
});
