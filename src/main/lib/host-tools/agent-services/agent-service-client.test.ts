import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { AgentServiceClient } from './agent-service-client.ts';

test('services that were not there are offered a minute later, even if the clock was set back', async () => {
  vi.useFakeTimers({ now: Date.parse('2027-01-01') });
  onTestFinished(() => void vi.useRealTimers());
  let isStarted = false;
  const call = async () => {
    if (!isStarted) throw new Error('Not started');
    return { hasPackages: true } as never;
  };
  const client = new AgentServiceClient({ service: { call }, log });
  const readOffer = () => runWithTestIdentity(() => client.getOffer());
  expect(await readOffer()).toMatchObject({ hasPackages: false });
  isStarted = true;
  vi.setSystemTime(Date.parse('2026-01-01'));
  expect(await readOffer()).toMatchObject({ hasPackages: false });
  vi.advanceTimersByTime(60_000);
  expect(await readOffer()).toMatchObject({ hasPackages: true });
});
