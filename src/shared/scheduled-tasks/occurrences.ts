import { Cron, CronPattern } from 'croner';
import { type CronSchedule, parseSchedule, type Schedule } from './schedule.ts';
import { findNextInstant } from './wall-clock.ts';

/** The last millisecond of the year 9999, beyond which ISO timestamps change their format. */
export const MAX_SAFE_TIMESTAMP = 253_402_300_799_999;
/** A list of missed occurrences that has this length may be incomplete. */
export const MISSED_OCCURRENCE_CAP = 100;

const minuteMs = 60_000;
const maxIntervalMs = 365 * 24 * 60 * minuteMs;
/** Accepts steps such as "0/15", which many other schedulers write. */
const patternOptions = { sloppyRanges: true };

/** Returns the first run after `now`, or null if there is none. An interval starts at `now`. */
export function computeNextRunAt(schedule: Schedule, now = Date.now()): number | null {
  return computeNextOccurrenceAfter(schedule, now);
}

/** Returns the first occurrence strictly after `instant`. For an interval, `instant` must be an occurrence. */
export function computeNextOccurrenceAfter(schedule: Schedule, instant: number): number | null {
  switch (schedule.kind) {
    case 'at': {
      const at = Date.parse(schedule.at);
      return at > instant ? at : null;
    }
    case 'every':
      return withinRange(instant + schedule.everyMs);
    case 'cron':
      return findNextMatch(schedule, instant);
  }
}

/** Returns the first occurrence after `now` of a task that was due at `dueAt`. An interval keeps its grid. */
export function computeNextRunAtAfterScheduledDispatch(
  schedule: Schedule,
  dueAt: number,
  now: number,
): number | null {
  if (schedule.kind !== 'every') return computeNextOccurrenceAfter(schedule, Math.max(dueAt, now));
  const steps = Math.floor(Math.max(0, now - dueAt) / schedule.everyMs) + 1;
  return withinRange(dueAt + steps * schedule.everyMs);
}

/** Lists up to `cap` occurrences from `from` to just before `until`. If there are none, it returns `[from]`. */
export function computeMissedOccurrences(
  schedule: Schedule,
  from: number,
  until: number,
  cap = MISSED_OCCURRENCE_CAP,
): number[] {
  const missed: number[] = [];
  let at = schedule.kind === 'every' ? from : computeNextOccurrenceAfter(schedule, from - 1);
  while (at !== null && at < until && missed.length < cap) {
    missed.push(at);
    at = computeNextOccurrenceAfter(schedule, at);
  }
  return missed.length > 0 ? missed : [from];
}

/** Lists up to `count` runs of a schedule that starts at `now`. */
export function listNextRuns(schedule: Schedule, count: number, now = Date.now()): number[] {
  const first = computeNextRunAt(schedule, now);
  return first === null ? [] : computeMissedOccurrences(schedule, first, Infinity, count);
}

export function isSameSchedule(storedText: string, schedule: Schedule): boolean {
  const stored = parseSchedule(storedText);
  switch (schedule.kind) {
    case 'every':
      return stored?.kind === 'every' && stored.everyMs === schedule.everyMs;
    case 'at':
      return stored?.kind === 'at' && Date.parse(stored.at) === Date.parse(schedule.at);
    case 'cron':
      return stored?.kind === 'cron' && isSameCronPattern(stored, schedule);
  }
}

/** Returns whether two expressions select the same times in the same zone, however they are written. */
export function isSameCronPattern(a: CronSchedule, b: CronSchedule): boolean {
  if ((a.tz ?? '') !== (b.tz ?? '')) return false;
  if (a.expr === b.expr) return true;
  if (a.expr.includes('?') || b.expr.includes('?')) return false;
  const [first, second] = [a, b].map((schedule) => {
    const pattern = parseCronPattern(schedule);
    // Every other member is an expanded field or a flag.
    return pattern && JSON.stringify(Object.entries(pattern).filter(([key]) => key !== 'pattern'));
  });
  return first !== undefined && first === second;
}

/** Returns the expanded fields of an expression, or undefined if it is invalid. */
export function parseCronPattern({ expr, tz }: CronSchedule): CronPattern | undefined {
  try {
    return new CronPattern(expr, tz || undefined, patternOptions);
  } catch {
    return undefined;
  }
}

export type ScheduleProblem = 'expression' | 'zone' | 'never' | 'too-frequent' | 'too-rare';

/** Returns why a task cannot be saved with this schedule, if there is a reason. */
export function findScheduleProblem(schedule: Schedule, now: number): ScheduleProblem | undefined {
  if (schedule.kind === 'every') {
    if (schedule.everyMs < minuteMs) return 'too-frequent';
    if (schedule.everyMs > maxIntervalMs) return 'too-rare';
  }
  if (schedule.kind === 'cron') {
    if (schedule.tz && !isTimeZone(schedule.tz)) return 'zone';
    const pattern = parseCronPattern(schedule);
    if (!pattern) return 'expression';
    if (pattern.second.filter(Boolean).length > 1) return 'too-frequent';
  }
  return computeNextRunAt(schedule, now) === null ? 'never' : undefined;
}

function findNextMatch(schedule: CronSchedule, after: number): number | null {
  const pattern = parseCronPattern(schedule);
  if (!pattern) return null;
  try {
    // The library is given no zone, because it drops some skipped times and doubles some repeated ones.
    const cron = new Cron(schedule.expr, { utcOffset: 0, ...patternOptions });
    const wallClock = {
      nextAfter: (wallTime: number) => cron.nextRun(new Date(wallTime))?.getTime(),
      matchesRepeatedTimes: pattern.hour.every(Boolean),
    };
    const next = findNextInstant(wallClock, schedule.tz, after);
    return next === null ? null : withinRange(next);
  } catch {
    return null;
  }
}

function withinRange(instant: number): number | null {
  return instant <= MAX_SAFE_TIMESTAMP ? instant : null;
}

function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone }));
  } catch {
    return false;
  }
}
