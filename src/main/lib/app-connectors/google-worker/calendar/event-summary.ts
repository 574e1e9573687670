import type { calendar_v3 as Calendar } from '@googleapis/calendar';

type Event = Calendar.Schema$Event;

/** Returns what an agent needs to know about an event. */
export function toCalendarEventSummary(event: Event) {
  const { id, summary, description, start, end, location, status, organizer, attendees } = event;
  return {
    id,
    summary,
    description,
    start: start?.dateTime ?? start?.date,
    end: end?.dateTime ?? end?.date,
    timeZone: start?.timeZone,
    location,
    status,
    organizer,
    attendees,
    link: buildEventLink(event),
    hangoutLink: event.hangoutLink,
    created: event.created,
    updated: event.updated,
  };
}

/** Leaves out what only one event in a list of many is worth. */
export function toSearchSummary(event: Event) {
  const { id, summary, location, status, start, end, organizer, attendees, hangoutLink } = event;
  return {
    id,
    summary,
    start: start?.dateTime ?? start?.date,
    end: end?.dateTime ?? end?.date,
    location,
    status,
    organizer: organizer?.email,
    attendees: attendees?.map(
      ({ email, responseStatus }) => `${email} (${responseStatus ?? 'needsAction'})`,
    ),
    hangoutLink,
    /** Names the whole series, of which the event is one occurrence. */
    recurringEventId: event.recurringEventId,
  };
}

/** Returns the event's address in Google Calendar's web pages. */
export function buildEventLink({ htmlLink }: Event): string | undefined {
  if (!htmlLink) return undefined;
  const eid = URL.canParse(htmlLink) ? new URL(htmlLink).searchParams.get('eid') : null;
  if (!eid) return htmlLink;
  return `https://calendar.google.com/calendar/event?eid=${encodeURIComponent(eid)}`;
}
