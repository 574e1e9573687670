import { expect, it } from 'vitest';
import { NOTIFICATION_EVENTS } from '#shared/account/server-notifications.ts';
import { silentLogger } from '#shared/logger.ts';
import { parseChangedAtMs, parseNotificationEvent, parsePollError } from './frames.ts';
import { notificationStrategies, type StrategyContext } from './strategies.ts';

const frame = { type: 'event', event_type: 'any', changed_at: 'now' } as const;

it.each([
  [[frame], null],
  [{ ...frame, type: 'error' }, null],
  [{ ...frame, changed_at: 1 }, null],
  [{ ...frame, target_ids: [1], spread_window_ms: -1, param: '' }, frame],
  [
    { ...frame, target_ids: [1, 'a'], spread_window_ms: 5 },
    { ...frame, target_ids: ['a'], spread_window_ms: 5 },
  ],
])('parses the frame %j', (sent, expected) => {
  expect(parseNotificationEvent(JSON.stringify(sent))).toStrictEqual(expected);
});

it('fills in what an error frame lacks', () => {
  const expected = { code: 'unknown', message: '', retryable: false, requestId: null };
  expect(parsePollError('{"type":"error","retryable":"true"}')).toEqual(expected);
  expect(parsePollError(JSON.stringify(frame))).toBeNull();
});

it.each([
  ['2025-01-02T03:04:05.5+08:00', Date.parse('2025-01-01T19:04:05.500Z')],
  ['2025-01-02T03:04:05-0130', Date.parse('2025-01-02T04:34:05Z')],
  ['2025-02-31T00:00:00z', Date.parse('2025-03-03T00:00:00Z')],
  ['2025-01-02T24:00:00Z', null],
  ['2025-01-02T03:04:05', null],
])('reads the time %s', (text, expected) => {
  expect(parseChangedAtMs(text)).toBe(expected);
});

it.each([
  [{ sync_mode: 'incremental', param: 'models, usage' }, ['models', 'usage']],
  [{ sync_mode: 'incremental' }, 'all'],
  [{ sync_mode: 'full', param: 'models' }, 'all'],
])('refreshes the configuration for %j', async (fields, expected) => {
  const refreshed: unknown[] = [];
  const context: Partial<StrategyContext> = {
    refreshFullConfig: async () => refreshed.push('all'),
    refreshConfigModules: async (modules) => refreshed.push(modules),
  };
  const strategy = notificationStrategies.get(NOTIFICATION_EVENTS.configChanged);
  await strategy?.handle(context as StrategyContext, { ...frame, ...fields });
  expect(refreshed).toEqual([expected]);
});

it('fails an event whose refresher is missing', async () => {
  const strategy = notificationStrategies.get(NOTIFICATION_EVENTS.marketSettingsChanged);
  expect(await strategy?.handle({ logger: silentLogger } as StrategyContext, frame)).toBe('failed');
});
