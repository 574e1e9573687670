import { expect, it, onTestFinished, vi } from 'vitest';
import { formatTime } from './format.ts';

it('shows times as they are where the user is now', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const noon = new Date(Date.UTC(2026, 0, 5, 12));
  vi.stubEnv('TZ', 'Europe/Berlin');
  expect(formatTime(noon)).toMatch(/^1:00/);
  vi.stubEnv('TZ', 'Asia/Tokyo');
  expect(formatTime(noon)).toMatch(/^9:00/);
});
