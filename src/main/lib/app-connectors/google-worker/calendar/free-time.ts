import type { calendar_v3 as Calendar } from '@googleapis/calendar';
import { type GoogleApi, toReply } from '../google-api.ts';
import {
  addDays,
  dayOf,
  parseZonedEnd,
  parseZonedTime,
  toInstant,
  weekdayOf,
} from './zoned-time.ts';

export interface FreeTimeSearch {
  /** The people who have to attend, besides the user. */
  attendees?: string[];
  timeMin: string;
  timeMax: string;
  durationMinutes: number;
  /** The working day, in hours. */
  fromHour?: number;
  toHour?: number;
  includeWeekends?: boolean;
  timeZone?: string;
}

interface Span {
  start: number;
  end: number;
}

const maxSlots = 20;
const quarterMs = 15 * 60_000;
/** Google answers for at most about three months at a time. */
const maxDays = 62;

/** Finds the times of the working day at which everybody is free. */
export async function findFreeTime(google: GoogleApi, search: FreeTimeSearch): Promise<string> {
  const { attendees = [], timeMin, timeMax, durationMinutes, timeZone = google.timeZone } = search;
  // What is left of today begins at the next quarter of an hour.
  const now = Math.ceil(google.now().getTime() / quarterMs) * quarterMs;
  const start = Math.max(parseZonedTime(timeMin, timeZone).getTime(), now);
  const end = parseZonedEnd(timeMax, timeZone).getTime();
  if (start >= end) throw new Error('timeMax must be in the future and later than timeMin');
  if (end - start > maxDays * 24 * 60 * 60_000) {
    throw new Error(`Search at most ${maxDays} days at a time`);
  }
  const answer = await google.json<Calendar.Schema$FreeBusyResponse>(
    `${google.endpoints.calendar}/freeBusy`,
    'Calendar free time error',
    {
      method: 'POST',
      json: {
        timeMin: new Date(start).toISOString(),
        timeMax: new Date(end).toISOString(),
        timeZone,
        items: ['primary', ...attendees].map((id) => ({ id })),
      },
    },
  );
  const calendars = Object.entries(answer.calendars ?? {});
  const busy = calendars.flatMap(([, calendar]) => (calendar.busy ?? []).map(toSpan));
  const slots = listWorkingHours({ start, end }, timeZone, search)
    .flatMap((hours) => subtractBusy(hours, busy))
    .filter((slot) => slot.end - slot.start >= durationMinutes * 60_000);
  return toReply({
    timeZone,
    free: slots.slice(0, maxSlots).map((slot) => ({
      start: new Date(slot.start).toISOString(),
      end: new Date(slot.end).toISOString(),
      localStart: formatLocal(slot.start, timeZone),
    })),
    hasMore: slots.length > maxSlots || undefined,
    // These people do not share their calendar, so the times may not suit them.
    unknown: calendars.flatMap(([id, { errors }]) => (errors?.length ? id : [])),
  });
}

function toSpan({ start, end }: Calendar.Schema$TimePeriod): Span {
  return { start: Date.parse(start ?? ''), end: Date.parse(end ?? '') };
}

function listWorkingHours(
  range: Span,
  timeZone: string,
  { fromHour = 9, toHour = 18, includeWeekends = false }: FreeTimeSearch,
): Span[] {
  const hours: Span[] = [];
  const lastDay = dayOf(new Date(range.end), timeZone);
  for (let day = dayOf(new Date(range.start), timeZone); day <= lastDay; day = addDays(day, 1)) {
    if (!includeWeekends && [0, 6].includes(weekdayOf(day))) continue;
    const start = Math.max(range.start, toInstant(day, fromHour * 60, timeZone).getTime());
    const end = Math.min(range.end, toInstant(day, toHour * 60, timeZone).getTime());
    if (start < end) hours.push({ start, end });
  }
  return hours;
}

function subtractBusy(hours: Span, busy: readonly Span[]): Span[] {
  const free: Span[] = [];
  let start = hours.start;
  for (const taken of busy.toSorted((a, b) => a.start - b.start)) {
    if (taken.end <= start || taken.start >= hours.end) continue;
    if (taken.start > start) free.push({ start, end: taken.start });
    start = taken.end;
  }
  if (start < hours.end) free.push({ start, end: hours.end });
  return free;
}

function formatLocal(time: number, timeZone: string): string {
  return new Intl.DateTimeFormat('en-GB', {
    timeZone,
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
  }).format(time);
}
