import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { AuthTokenService } from './auth-token-service.ts';

test('an update forces a refresh, and a failure means that there is no token', async () => {
  const info = { token: 'old', expireTimeMs: 5 };
  let refresh = async () => ({ token: 'new', expireTimeMs: 9 });
  const accounts = {
    getAccessTokenInfo: () => info,
    ensureFreshAccessTokenInfo: async ({ forceRefresh }: { forceRefresh?: boolean }) =>
      forceRefresh ? refresh() : info,
  };
  const service = new AuthTokenService({ accounts: () => accounts, log });
  expect(service.getToken()).toEqual({ accessToken: 'old', expireTime: 5 });
  expect(await service.update()).toEqual({ accessToken: 'new', expireTime: 9 });
  refresh = () => Promise.reject(new Error('Offline'));
  expect(await service.update()).toBeNull();
  const early = new AuthTokenService({ accounts: () => undefined, log });
  expect([early.getToken(), await early.update()]).toEqual([null, null]);
});
