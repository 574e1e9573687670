import { expect, it } from 'vitest';
import { encodeNativeOAuthGrowthState } from './growth-state.ts';

it('is the plain nonce without an attribution', () => {
  expect(encodeNativeOAuthGrowthState('n', undefined)).toBe('n');
  expect(encodeNativeOAuthGrowthState('n', { attributionId: ' ', trackingParams: {} })).toBe('n');
});

it.each([
  ['keeps tracking parameters that fit', { utm_source: '广告' }, { utm_source: '广告' }],
  ['drops tracking parameters that are too long', { utm_source: 'x'.repeat(2000) }, {}],
])('%s', (_, trackingParams, tracking_params) => {
  const state = encodeNativeOAuthGrowthState('n', { attributionId: 'a', trackingParams });
  expect(state).toMatch(/^[\w-]+$/);
  expect(JSON.parse(Buffer.from(state, 'base64url').toString())).toEqual({
    nuvikwork_growth: 1,
    nonce: 'n',
    growth: { attribution_id: 'a', origin_client_type: 'pc', tracking_params },
  });
});
