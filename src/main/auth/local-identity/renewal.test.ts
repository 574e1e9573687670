import { expect, it, onTestFinished, vi } from 'vitest';
import type { LocalIdentityStatus } from './local-identity-service.ts';
import { LOCAL_IDENTITY_VALIDITY_MS, startLocalIdentityRenewal } from './renewal.ts';

it('renews daily and backs off after failures', async () => {
  vi.useFakeTimers();
  const day = 24 * 60 * 60_000;
  const start = Date.now();
  const askedAt: number[] = [];
  let isReachable = false;
  let status: LocalIdentityStatus = {
    state: 'active',
    validUntil: start + LOCAL_IDENTITY_VALIDITY_MS - day,
  };
  const stop = startLocalIdentityRenewal({
    getLocalIdentityStatus: () => status,
    async refreshLocalIdentityStatus() {
      askedAt.push((Date.now() - start) / 1000);
      if (isReachable)
        status = { state: 'active', validUntil: Date.now() + LOCAL_IDENTITY_VALIDITY_MS };
    },
  });
  onTestFinished(stop);

  await vi.advanceTimersByTimeAsync(200_000);
  expect(askedAt).toEqual([15, 30, 60, 120, 180]);
  isReachable = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedAt).toHaveLength(6);
  await vi.advanceTimersByTimeAsync(day - 60_000);
  expect(askedAt).toHaveLength(6);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedAt).toHaveLength(7);
});
