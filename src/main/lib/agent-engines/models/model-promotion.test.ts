import { expect, it } from 'vitest';
import {
  getNextTimeOfDayInTimezone,
  normalizePromotion,
  readModelDiscount,
  resolveDiscountCountdownTargetAt,
} from './model-promotion.ts';

const promotion = { rule_id: 'night', window_start: '20:00', window_end: '8:00', timezone: 'UTC' };

it('reads a promotion, and drops one that would raise the price or has no window', () => {
  expect(normalizePromotion({ ...promotion, active: 'true' })).toMatchObject({
    active: false,
    discountFactor: 0,
  });
  expect(
    normalizePromotion({ ...promotion, discountFactor: 'x', discount_factor: 0.5 }),
  ).toMatchObject({ discountFactor: 0.5 });
  expect(normalizePromotion({ ...promotion, discount_factor: -0.5 })).toBeUndefined();
  expect(normalizePromotion({ rule_id: 'night' })).toBeUndefined();
  const unknownZone = { promotion: { ...promotion, timezone: 'Nowhere' } };
  expect(readModelDiscount(unknownZone, 0).discountCountdownTargetAt).toBeUndefined();
});

it.each([
  ['20:00', 'Asia/Shanghai', '2026-01-31T11:00Z', '2026-01-31T12:00Z'],
  ['20:00', 'Asia/Shanghai', '2026-01-31T12:00Z', '2026-02-01T12:00Z'],
  ['9:05', 'Europe/Berlin', '2026-03-28T12:00Z', '2026-03-29T07:05Z'],
  ['24:00', 'UTC', '2026-01-01T00:30Z', '2026-01-01T00:30Z'],
])('finds the next %s in %s after %s', (time, zone, now, next) => {
  expect(getNextTimeOfDayInTimezone(time, zone, Date.parse(now))).toBe(Date.parse(next));
});

it.each([
  [{ discount_start_at: 7000 }, { startAt: 9000 }, 7000],
  [{ countdown_seconds: 5 }, { start_at: '1970-01-01T00:00:09Z' }, 9000],
  [{ countdownTargetAt: 'soon', remaining_seconds: 5 }, {}, 6000],
  [{ countdownTargetAt: 'soon', countdown_target_at: 8000 }, { startAt: 9000 }, 8000],
  [{ remainingSeconds: 0 }, { remainingSeconds: 5 }, undefined],
])('counts down from %j and %j', (model, nested, target) => {
  expect(resolveDiscountCountdownTargetAt(model, nested, 1000)).toBe(target);
});
