import { expect, it, onTestFinished, vi } from 'vitest';
import { formatDay, formatMoment, formatShortDate, formatTime } from './format.ts';
import { loadRegion } from './region.ts';

it('shows times as they are where the user is now', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const noon = new Date(Date.UTC(2026, 0, 5, 12));
  vi.stubEnv('TZ', 'Europe/Berlin');
  expect(formatTime(noon)).toMatch(/^1:00/);
  vi.stubEnv('TZ', 'Asia/Tokyo');
  expect(formatTime(noon)).toMatch(/^9:00/);
});

it.each([
  ['en-US', '12/5/25', '7:00 PM'],
  ['en-GB', '05/12/2025', '19:00'],
  ['en-IN', '05/12/25', '7:00 pm'],
  ['de-DE', '05/12/2025', '19:00'],
  ['fr', '05/12/2025', '19:00'],
  ['pt-BR', '05/12/2025', '19:00'],
])('writes dates in English as in the region of %s', async (system, date, time) => {
  await loadRegion(async () => system);
  onTestFinished(() => loadRegion(async () => null));
  const evening = new Date(2025, 11, 5, 19, 0);
  expect(formatShortDate(evening, new Date(2026, 2, 1))).toBe(date);
  expect(formatTime(evening).replace(/\s/, ' ')).toBe(time);
});

it('shows nothing for a date that is none', () => {
  const date = new Date('soon');
  const texts = [formatTime(date), formatDay(date), formatMoment(date)];
  expect([...texts, formatShortDate(date, new Date())]).toEqual(['', '', '', '']);
});
