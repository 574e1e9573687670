const dayMs = 24 * 60 * 60 * 1000;

/** A day in some time zone, as "2026-03-29". */
export type CalendarDay = string;

export function isDay(text: string): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(text);
}

export function dayOf(instant: Date, timeZone: string): CalendarDay {
  return new Date(instant.getTime() + offsetAt(instant.getTime(), timeZone))
    .toISOString()
    .slice(0, 10);
}

export function addDays(day: CalendarDay, count: number): CalendarDay {
  return new Date(Date.parse(day) + count * dayMs).toISOString().slice(0, 10);
}

/** Returns 0 for Sunday to 6 for Saturday. */
export function weekdayOf(day: CalendarDay): number {
  return new Date(day).getUTCDay();
}

/** Returns the moment at which the zone's clocks show the time. A time that a clock change skips moves forward. */
export function toInstant(day: CalendarDay, minutes: number, timeZone: string): Date {
  const wallClock = Date.parse(day) + minutes * 60_000;
  // A day can begin with one offset and end with another.
  const candidates = [wallClock - dayMs, wallClock + dayMs]
    .map((nearby) => wallClock - offsetAt(nearby, timeZone))
    .toSorted((a, b) => a - b);
  const matching = candidates.find((time) => time + offsetAt(time, timeZone) === wallClock);
  return new Date(matching ?? candidates.at(-1)!);
}

/**
 * Returns the moment that a text names, such as "2026-03-02T14:00" or "2026-03-02". Without an offset, it is a time in
 * the zone.
 */
export function parseZonedTime(text: string, timeZone: string): Date {
  const [, day, hours = '0', minutes = '0'] =
    /^(\d{4}-\d\d-\d\d)(?:T(\d\d):(\d\d)(?::\d\d(?:\.\d+)?)?)?$/.exec(text) ?? [];
  const instant = day
    ? toInstant(day, Number(hours) * 60 + Number(minutes), timeZone)
    : new Date(text);
  if (!Number.isNaN(instant.getTime())) return instant;
  throw new Error(`Write the time as 2026-03-02T14:00 or the day as 2026-03-02, not "${text}"`);
}

/** Returns the end of a span that a text names. A day without a time belongs to the span. */
export function parseZonedEnd(text: string, timeZone: string): Date {
  const time = parseZonedTime(text, timeZone);
  return isDay(text) ? toInstant(addDays(text, 1), 0, timeZone) : time;
}

/** Returns today's first moment and tomorrow's. */
export function getDayBoundsInTimeZone(
  timeZone: string,
  now: Date,
): { timeMin: string; timeMax: string } {
  const today = dayOf(now, timeZone);
  return {
    timeMin: toInstant(today, 0, timeZone).toISOString(),
    timeMax: toInstant(addDays(today, 1), 0, timeZone).toISOString(),
  };
}

/** Returns how far the zone's clocks are ahead of UTC, in milliseconds. */
function offsetAt(time: number, timeZone: string): number {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  });
  const parts = new Map(format.formatToParts(time).map(({ type, value }) => [type, Number(value)]));
  const part = (name: Intl.DateTimeFormatPartTypes): number => parts.get(name) ?? 0;
  const wallClock = Date.UTC(
    part('year'),
    part('month') - 1,
    part('day'),
    part('hour'),
    part('minute'),
    part('second'),
  );
  return wallClock - Math.floor(time / 1000) * 1000;
}
