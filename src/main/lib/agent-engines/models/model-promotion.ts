import * as z from 'zod';
import type { ModelPromotion } from '#shared/models/model-list.ts';
import { fieldsOf, filledText, valuesOf } from './server-fields.ts';

const localizedTexts = z
  .union([filledText.transform((text) => ({ en: text })), z.record(z.string(), z.string())])
  .catch({});

const promotionSchema = z.object({
  active: z.boolean().catch(false),
  ruleId: filledText,
  discountFactor: z.number().catch(0).pipe(z.number().nonnegative()),
  beforePromotionPriceFactor: z.number().optional().catch(undefined),
  badge: localizedTexts,
  description: localizedTexts,
  windowStart: filledText,
  windowEnd: filledText,
  timezone: filledText,
});

const instantFields = {
  model: [
    'discountCountdownTargetAt',
    'idleDiscountCountdownTargetAt',
    'countdownTargetAt',
    'nextDiscountStartAt',
    'discountStartAt',
  ],
  nested: ['countdownTargetAt', 'startAt'],
};

const secondsFields = {
  model: [
    'discountCountdownSeconds',
    'idleDiscountCountdownSeconds',
    'countdownSeconds',
    'remainingSeconds',
  ],
  nested: ['countdownSeconds', 'remainingSeconds'],
};

/** Returns a model's promotion, and when its discount starts if that is still to come. */
export function readModelDiscount(model: unknown, now: number) {
  const { promotion: raw, discountCountdown } = fieldsOf(model);
  const promotion = normalizePromotion(raw);
  const announced = resolveDiscountCountdownTargetAt(model, discountCountdown ?? raw, now);
  const isWaiting = promotion?.active === false && isTimezone(promotion.timezone);
  const daily = isWaiting
    ? getNextTimeOfDayInTimezone(promotion.windowStart, promotion.timezone, now)
    : now;
  const discountCountdownTargetAt = announced ?? (daily > now ? daily : undefined);
  return {
    ...(promotion && { promotion }),
    ...(discountCountdownTargetAt && { discountCountdownTargetAt }),
  };
}

/** Returns undefined if the record is incomplete or its discount is negative. */
export function normalizePromotion(raw: unknown): ModelPromotion | undefined {
  const readNumber = (name: string): unknown =>
    valuesOf(raw, name).find((value) => typeof value === 'number');
  return promotionSchema.safeParse({
    ...fieldsOf(raw),
    discountFactor: readNumber('discountFactor'),
    beforePromotionPriceFactor: readNumber('beforePromotionPriceFactor'),
  }).data;
}

/** Returns the instant at which a discount starts: an explicit one, else one from the remaining seconds. */
export function resolveDiscountCountdownTargetAt(
  model: unknown,
  nested: unknown,
  now: number,
): number | undefined {
  const read = (names: typeof instantFields): unknown[] => [
    ...names.model.flatMap((name) => valuesOf(model, name)),
    ...names.nested.flatMap((name) => valuesOf(nested, name)),
  ];
  const explicit = read(instantFields)
    .map((value) => (typeof value === 'string' ? Date.parse(value) : value))
    .find((value): value is number => typeof value === 'number' && value > 0);
  if (explicit !== undefined) return explicit;
  const seconds = read(secondsFields).find((value) => typeof value === 'number') ?? 0;
  return seconds > 0 ? now + seconds * 1000 : undefined;
}

/** Returns the next instant at which the zone's clocks show `time`, such as "20:00", or `now` if it is invalid. */
export function getNextTimeOfDayInTimezone(time: string, timeZone: string, now: number): number {
  const match = /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(time);
  if (!match) return now;
  const { year, month, day } = getTimezoneDateParts(now, timeZone);
  const onDay = (date: number): number =>
    fromWallClock(Date.UTC(year, month - 1, date, Number(match[1]), Number(match[2])), timeZone);
  const today = onDay(day);
  return today > now ? today : onDay(day + 1);
}

function getTimezoneDateParts(instant: number, timeZone: string) {
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  }).formatToParts(instant);
  const read = (name: string): number =>
    Number(parts.find(({ type }) => type === name)?.value ?? 0);
  return {
    year: read('year'),
    month: read('month'),
    day: read('day'),
    hour: read('hour'),
    minute: read('minute'),
    second: read('second'),
  };
}

/** The offset is read twice, because the first guess may lie on the other side of a daylight-saving change. */
function fromWallClock(wallClock: number, timeZone: string): number {
  const offsetAt = (instant: number): number => {
    const { year, month, day, hour, minute, second } = getTimezoneDateParts(instant, timeZone);
    return Date.UTC(year, month - 1, day, hour, minute, second) - instant;
  };
  return wallClock - offsetAt(wallClock - offsetAt(wallClock));
}

function isTimezone(timeZone: string): boolean {
  try {
    getTimezoneDateParts(0, timeZone);
    return true;
  } catch {
    return false;
  }
}
