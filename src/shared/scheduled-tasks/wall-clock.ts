const dayMs = 24 * 60 * 60_000;

/** Finds times on a zone's wall clock. A wall-clock time is written as the instant at which UTC shows it. */
export interface WallClockPattern {
  /** Returns the first matching wall-clock time after the given one. */
  nextAfter: (wallTime: number) => number | undefined;
  /** True if a time that the clocks show twice counts twice, as it must for "every 15 minutes". */
  matchesRepeatedTimes: boolean;
}

const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * Returns the first instant after `after` at which the zone's clock matches. A time that the clocks skip is late by
 * as much as they jump. Without a zone it uses this computer's. Throws if the zone is unknown.
 */
export function findNextInstant(
  { nextAfter, matchesRepeatedTimes }: WallClockPattern,
  timeZone: string | undefined,
  after: number,
): number | null {
  const offsetAt = (instant: number): number => getUtcOffset(instant, timeZone);
  let earliest = Infinity;
  // Around a change, an earlier wall-clock time can be a later instant, so the search starts and ends wide.
  let wallTime = nextAfter(after + Math.min(offsetAt(after - dayMs), offsetAt(after + dayMs)));
  while (wallTime !== undefined) {
    const time = wallTime;
    const candidates = [time - offsetAt(time - dayMs), time - offsetAt(time + dayMs)];
    const shown = candidates.filter((instant) => instant + offsetAt(instant) === time);
    const instants = shown.length > 0 ? shown : candidates;
    const counted = matchesRepeatedTimes ? shown : instants.slice(0, 1);
    earliest = Math.min(earliest, ...counted.filter((instant) => instant > after));
    if (Math.min(...candidates) >= earliest) break;
    wallTime = nextAfter(time);
  }
  return earliest === Infinity ? null : earliest;
}

function getUtcOffset(instant: number, timeZone: string | undefined): number {
  if (!timeZone) return -new Date(instant).getTimezoneOffset() * 60_000;
  const format =
    formats.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' });
  formats.set(timeZone, format);
  const [, sign, hours = 0, minutes = 0] =
    /GMT([+-])(\d\d):(\d\d)/.exec(format.format(instant)) ?? [];
  return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * 60_000;
}
