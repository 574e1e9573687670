import { expect, it, onTestFinished, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityStatus } from './local-identity-service.ts';
import { LOCAL_IDENTITY_VALIDITY_MS, startLocalIdentityRenewal } from './renewal.ts';

const day = 24 * 60 * 60_000;

it.each([
  ['is a day old', day],
  ['is new, but may be outdated', 0],
])('renews a verification that %s at the start, and then daily', async (_name, age) => {
  vi.useFakeTimers();
  const calibrated = new Emitter();
  const start = Date.now();
  const askedAt: number[] = [];
  let isReachable = false;
  let status: LocalIdentityStatus = {
    state: 'active',
    validUntil: start + LOCAL_IDENTITY_VALIDITY_MS - age,
  };
  const stop = startLocalIdentityRenewal({
    getLocalIdentityStatus: () => status,
    onIdentityCalibrated: calibrated.on,
    async refreshLocalIdentityStatus() {
      askedAt.push((Date.now() - start) / 1000);
      if (!isReachable) return;
      status = { state: 'active', validUntil: Date.now() + LOCAL_IDENTITY_VALIDITY_MS };
      calibrated.emit();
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
