import { randomUUID } from 'node:crypto';
import type { calendar_v3 as Calendar } from '@googleapis/calendar';
import { assertSuccess } from '../error-text.ts';
import { type GoogleApi, type GoogleRequest, toCompactReply, withQuery } from '../google-api.ts';
import { toSearchSummary } from './event-summary.ts';
import { eventsUrl, eventUrl, fetchEvent } from './read-events.ts';
import { isDay, parseZonedTime } from './zoned-time.ts';

type Event = Calendar.Schema$Event;

export interface EventFields {
  summary?: string;
  /** A day such as "2026-03-02" for an all-day event, otherwise a time with or without an offset. */
  start?: string;
  /** For an all-day event, this is the day after the last. */
  end?: string;
  timeZone?: string;
  description?: string;
  location?: string;
}

interface EventTarget {
  eventId?: string;
  calendarId?: string;
}

/** Creates an event. Google invites the attendees by mail. */
export async function createCalendarEvent(
  google: GoogleApi,
  input: EventFields & {
    calendarId?: string;
    attendees?: string[];
    addMeetLink?: boolean;
    recurrence?: string[];
  },
): Promise<string> {
  const { summary, start, end, calendarId, attendees, addMeetLink, recurrence } = input;
  for (const [name, value] of Object.entries({ summary, start, end })) {
    if (!value) throw new Error(`Missing '${name}' for create_event`);
  }
  const event: Event = {
    ...toEvent(google, input),
    attendees: attendees?.map((email) => ({ email })),
    recurrence,
    ...(addMeetLink && { conferenceData: { createRequest: { requestId: randomUUID() } } }),
  };
  const url = withQuery(eventsUrl(google, calendarId), {
    sendUpdates: 'all',
    conferenceDataVersion: addMeetLink ? 1 : undefined,
  });
  const created = await change(google, url, {
    method: 'POST',
    json: event,
    operation: 'calendar.create_event',
  });
  return toCompactReply({ status: 'created', event: toSearchSummary(created) });
}

/** Changes the given fields. The other attendees and their answers stay. */
export async function updateCalendarEvent(
  google: GoogleApi,
  input: EventFields & EventTarget & { addAttendees?: string[]; removeAttendees?: string[] },
): Promise<string> {
  const { eventId, calendarId, addAttendees = [], removeAttendees = [] } = input;
  if (!eventId) throw new Error("Missing 'eventId' for update_event");
  const event = toEvent(google, input);
  if (input.start && !input.end) {
    const current = await fetchEvent(google, eventId, calendarId);
    event.end = keepLength(current, input.start, input.timeZone ?? google.timeZone);
  }
  if (addAttendees.length > 0 || removeAttendees.length > 0) {
    const { attendees = [] } = await fetchEvent(google, eventId, calendarId);
    const leaving = new Set([...removeAttendees, ...addAttendees].map(toKey));
    const staying = attendees.filter(({ email }) => !leaving.has(toKey(email)));
    const known = new Map(attendees.map((attendee) => [toKey(attendee.email), attendee]));
    const added = addAttendees.map((email) => known.get(toKey(email)) ?? { email });
    event.attendees = [...staying, ...added];
  }
  if (Object.keys(event).length === 0) throw new Error('Name at least one field to change');
  const url = withQuery(eventUrl(google, eventId, calendarId), { sendUpdates: 'all' });
  const updated = await change(google, url, {
    method: 'PATCH',
    json: event,
    operation: 'calendar.update_event',
  });
  return toCompactReply({ status: 'updated', event: toSearchSummary(updated) });
}

/** Answers an invitation for the user. */
export async function respondToCalendarEvent(
  google: GoogleApi,
  input: EventTarget & { response?: string; comment?: string },
): Promise<string> {
  const { eventId, calendarId, response: responseStatus, comment } = input;
  if (!eventId) throw new Error("Missing 'eventId' for respond_event");
  if (!responseStatus) throw new Error("Missing 'response' for respond_event");
  const { attendees = [] } = await fetchEvent(google, eventId, calendarId);
  const user = attendees.find(({ self }) => self);
  if (!user) throw new Error('The user is not invited to this event');
  const url = withQuery(eventUrl(google, eventId, calendarId), { sendUpdates: 'all' });
  await change(google, url, {
    method: 'PATCH',
    // Without the flag, the list would replace all attendees.
    json: { attendeesOmitted: true, attendees: [{ email: user.email, responseStatus, comment }] },
    operation: 'calendar.respond_event',
  });
  return toCompactReply({ status: 'responded', eventId, response: responseStatus });
}

export async function deleteCalendarEvent(
  google: GoogleApi,
  { eventId, calendarId }: EventTarget,
): Promise<string> {
  if (!eventId) throw new Error("Missing 'eventId' for delete_event");
  const operation = 'calendar.delete_event';
  const url = withQuery(eventUrl(google, eventId, calendarId), { sendUpdates: 'all' });
  const response = await google.send(url, { method: 'DELETE', operation });
  await assertChanged(response, operation);
  return toCompactReply({ status: 'deleted', eventId });
}

async function change(
  google: GoogleApi,
  url: string,
  request: GoogleRequest & { operation: string },
): Promise<Event> {
  const response = await google.send(url, request);
  await assertChanged(response, request.operation);
  return (await response.json().catch(() => ({}))) as Event;
}

function assertChanged(response: Response, operation: string): Promise<void> {
  return assertSuccess(response, `${operation.replace('calendar.', 'Calendar ')} API error`);
}

/** Returns only the fields that are given, so that a change leaves the others alone. */
function toEvent(google: GoogleApi, input: EventFields): Event {
  const { summary, description, location, start, end, timeZone = google.timeZone } = input;
  const fields = {
    summary,
    description,
    location,
    start: start && toEventTime(start, timeZone),
    end: end && toEventTime(end, timeZone),
  };
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as Event;
}

/** Returns the end of an event that moves to another start. Google would keep the old end. */
function keepLength(
  { start: oldStart, end: oldEnd }: Event,
  start: string,
  timeZone: string,
): Calendar.Schema$EventDateTime {
  const isAllDay = isDay(start);
  if (isAllDay !== Boolean(oldStart?.date)) {
    throw new Error("Name the 'end' too to change between a time and whole days");
  }
  const length = toTime(oldEnd) - toTime(oldStart);
  const end = new Date(parseZonedTime(start, isAllDay ? 'UTC' : timeZone).getTime() + length);
  return toEventTime(isAllDay ? end.toISOString().slice(0, 10) : end.toISOString(), timeZone);
}

function toTime(time: Calendar.Schema$EventDateTime | undefined): number {
  return Date.parse(time?.dateTime ?? time?.date ?? '');
}

function toEventTime(text: string, timeZone: string): Calendar.Schema$EventDateTime {
  // When a timed event becomes an all-day event, the other member must be cleared.
  if (isDay(text)) return { date: text, dateTime: null };
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d/.test(text)) {
    throw new Error(`Write the time as 2026-03-02T14:00 or the day as 2026-03-02, not "${text}"`);
  }
  const withSeconds = text.replace(/^(.{16})(?!:)/, '$1:00');
  return { dateTime: withSeconds, timeZone, date: null };
}

function toKey(email: string | null | undefined): string {
  return (email ?? '').trim().toLowerCase();
}
