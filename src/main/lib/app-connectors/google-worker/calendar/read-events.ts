import type { calendar_v3 as Calendar } from '@googleapis/calendar';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorMessage } from '#shared/errors.ts';
import { clamp, type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { buildEventLink, toCalendarEventSummary, toSearchSummary } from './event-summary.ts';
import { getDayBoundsInTimeZone, parseZonedEnd, parseZonedTime } from './zoned-time.ts';

const concurrentReads = 5;
const maxBatchEvents = 20;

export interface EventSearch {
  calendarId?: string;
  q?: string;
  timeMin?: string;
  timeMax?: string;
  maxResults?: number;
  pageToken?: string;
}

export async function listCalendars(google: GoogleApi): Promise<string> {
  const url = `${google.endpoints.calendar}/users/me/calendarList`;
  const list = await google.json<Calendar.Schema$CalendarList>(url, 'Calendar list error');
  const calendars = (list.items ?? []).map(({ id, summary, primary, accessRole, timeZone }) => ({
    id,
    summary,
    primary,
    accessRole,
    timeZone,
  }));
  return toReply({ count: calendars.length, calendars });
}

export async function listTodayCalendarEvents(
  google: GoogleApi,
  { timeZone = google.timeZone, calendarId }: { timeZone?: string; calendarId?: string },
): Promise<string> {
  const { timeMin, timeMax } = getDayBoundsInTimeZone(timeZone, google.now());
  const url = withQuery(eventsUrl(google, calendarId), {
    timeMin,
    timeMax,
    singleEvents: true,
    orderBy: 'startTime',
    timeZone,
    maxResults: 100,
  });
  const list = await google.json<Calendar.Schema$Events>(url, 'Calendar list events error');
  const events = (list.items ?? []).map(
    ({ id, summary, location, start, end, status, organizer, attendees }) => ({
      id,
      summary,
      location,
      start: start?.dateTime ?? start?.date,
      end: end?.dateTime ?? end?.date,
      status,
      organizer: organizer?.email,
      attendeeCount: attendees?.length ?? 0,
    }),
  );
  return toReply({ timeZone, timeMin, timeMax, count: events.length, events });
}

export async function getCalendarEvent(
  google: GoogleApi,
  { calendarId, eventId }: { calendarId?: string; eventId: string },
): Promise<string> {
  const event = await fetchEvent(google, eventId, calendarId);
  const { id, summary, description, location, start, end, status, organizer, attendees } = event;
  return toReply({
    id,
    summary,
    description,
    location,
    start,
    end,
    status,
    organizer,
    attendees,
    link: buildEventLink(event),
  });
}

export async function fetchEvent(
  google: GoogleApi,
  eventId: string,
  calendarId?: string,
): Promise<Calendar.Schema$Event> {
  return google.json(eventUrl(google, eventId, calendarId), 'Calendar get event error');
}

export async function searchCalendarEvents(
  google: GoogleApi,
  { calendarId, q, timeMin, timeMax, maxResults = 25, pageToken }: EventSearch,
): Promise<string> {
  const url = withQuery(eventsUrl(google, calendarId), {
    singleEvents: true,
    orderBy: 'startTime',
    maxResults: clamp(maxResults, 1, 250),
    q: q || undefined,
    timeMin: timeMin && toTimestamp(timeMin, google, parseZonedTime),
    timeMax: timeMax && toTimestamp(timeMax, google, parseZonedEnd),
    pageToken,
  });
  const list = await google.json<Calendar.Schema$Events>(url, 'Calendar search error');
  const events = (list.items ?? []).map(toSearchSummary);
  return toReply({ count: events.length, events, nextPageToken: list.nextPageToken });
}

/** Reads up to 20 events. One that cannot be read has an `error`. */
export async function getCalendarEventsBatch(
  google: GoogleApi,
  { calendarId, eventIds }: { calendarId?: string; eventIds: string[] },
): Promise<string> {
  const ids = eventIds.slice(0, maxBatchEvents);
  const events = await mapWithConcurrency(ids, concurrentReads, async (eventId) => {
    try {
      const response = await google.send(eventUrl(google, eventId, calendarId));
      if (!response.ok) return { eventId, error: `HTTP ${response.status}` };
      return toCalendarEventSummary((await response.json()) as Calendar.Schema$Event);
    } catch (error) {
      const details = { eventId, error: errorMessage(error) };
      google.log.warn('Calendar batch event request skipped', details);
      return details;
    }
  });
  return toReply({ count: events.length, events });
}

/** Returns the calendar's id if it has no name, or none that the user may see. */
export async function fetchCalendarName(google: GoogleApi, calendarId: string): Promise<string> {
  const url = `${google.endpoints.calendar}/calendars/${encodeURIComponent(calendarId)}`;
  const { summary } = await google
    .json<Calendar.Schema$Calendar>(url, 'Calendar error')
    .catch(() => ({ summary: undefined }));
  return summary || calendarId;
}

/** Names those who can read the events of a calendar, apart from the user. Returns undefined if that cannot be told. */
export async function listCalendarReaders(
  google: GoogleApi,
  calendarId: string,
): Promise<string[] | undefined> {
  const calendar = `${google.endpoints.calendar}/calendars/${encodeURIComponent(calendarId)}`;
  try {
    const [{ id: ownId }, { items = [] }] = await Promise.all([
      google.json<Calendar.Schema$Calendar>(
        `${google.endpoints.calendar}/calendars/primary`,
        'Calendar error',
      ),
      google.json<Calendar.Schema$Acl>(`${calendar}/acl`, 'Calendar access error'),
    ]);
    return items
      .filter(({ role }) => role !== 'none' && role !== 'freeBusyReader')
      .map(({ scope }) => scope?.value ?? 'Everybody')
      .filter((reader) => reader !== ownId);
  } catch {
    // Google tells only its owners who can read a calendar.
    return calendarId === 'primary' ? undefined : [calendarId];
  }
}

export function eventsUrl(google: GoogleApi, calendarId = 'primary'): string {
  return `${google.endpoints.calendar}/calendars/${encodeURIComponent(calendarId)}/events`;
}

export function eventUrl(google: GoogleApi, eventId: string, calendarId?: string): string {
  return `${eventsUrl(google, calendarId)}/${encodeURIComponent(eventId)}`;
}

/** Google refuses times without an offset. */
function toTimestamp(text: string, { timeZone }: GoogleApi, parse: typeof parseZonedTime): string {
  const hasOffset = /^[^T]*T.*(?:Z|[+-]\d\d:?\d\d)$/i.test(text);
  return hasOffset ? text : parse(text, timeZone).toISOString();
}
