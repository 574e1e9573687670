import * as z from 'zod';
import type { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { findFreeTime } from '../calendar/free-time.ts';
import {
  getCalendarEvent,
  getCalendarEventsBatch,
  listCalendars,
  listTodayCalendarEvents,
  searchCalendarEvents,
} from '../calendar/read-events.ts';
import { getDayBoundsInTimeZone } from '../calendar/zoned-time.ts';
import { type GoogleTool, tool, writeAction } from './google-tool.ts';

const id = z.string().min(1);
const calendarId = id.optional().describe("By default the user's main calendar");
const time = z.string().describe('Such as 2026-03-02T14:00 or 2026-03-02');
const timeMax = time.describe('As timeMin. A day without a time is included');
const timeZone = z.string().optional().describe('Such as Asia/Shanghai');
const people = z.array(z.string()).optional().describe('E-mail addresses');
const start = time.describe('Such as 2026-03-02T14:00, or 2026-03-02 for an all-day event');
const end = time.describe('As the start. An all-day event ends on the day after its last');

const details = {
  timeZone,
  location: z.string().optional(),
  description: z.string().optional(),
};

export const calendarTools: Record<keyof typeof googleSubConnectors.google_calendar, GoogleTool> = {
  calendar_list_calendars: tool("Lists the user's calendars.", z.strictObject({}), listCalendars),
  calendar_list_today: tool(
    "Lists today's events.",
    z.strictObject({ calendarId, timeZone }),
    listTodayCalendarEvents,
  ),
  calendar_search_events: tool(
    'Lists events by time or text, in order of their start.',
    z.strictObject({
      calendarId,
      q: z.string().optional().describe('Words in the title, the description or the guests'),
      timeMin: time.optional().describe('By default today, unless timeMax is given'),
      timeMax: timeMax.optional(),
      maxResults: z.number().int().optional().describe('At most 250, by default 25'),
      pageToken: z.string().optional().describe('The nextPageToken of the previous page'),
    }),
    (google, input) => {
      // The calendar would begin with its oldest event.
      const { timeMin } = getDayBoundsInTimeZone(google.timeZone, google.now());
      return searchCalendarEvents(google, { ...(!input.timeMax && { timeMin }), ...input });
    },
  ),
  calendar_get_event: tool(
    'Reads one event with its description and guests.',
    z.strictObject({ calendarId, eventId: id }),
    getCalendarEvent,
  ),
  calendar_get_events: tool(
    'Reads up to 20 events at once.',
    z.strictObject({ calendarId, eventIds: z.array(id).min(1) }),
    getCalendarEventsBatch,
  ),
  calendar_find_free_time: tool(
    'Finds times at which the user and other people are free.',
    z.strictObject({
      attendees: people,
      timeMin: time,
      timeMax,
      durationMinutes: z.number().int().min(5).max(1440),
      fromHour: z.number().int().min(0).max(23).optional().describe('By default 9'),
      toHour: z.number().int().min(1).max(24).optional().describe('By default 18'),
      includeWeekends: z.boolean().optional(),
      timeZone,
    }),
    findFreeTime,
  ),
  calendar_create_event: tool(
    'Creates an event and invites the guests by mail.',
    z.strictObject({
      summary: z.string().min(1).describe('The title'),
      start,
      end,
      attendees: people,
      addMeetLink: z.boolean().optional().describe('Adds a video call'),
      recurrence: z.array(z.string()).optional().describe('Such as ["RRULE:FREQ=WEEKLY;BYDAY=MO"]'),
      calendarId,
      ...details,
    }),
    writeAction('calendar.create_event'),
  ),
  calendar_update_event: tool(
    'Changes an event and tells the guests by mail. What is not named stays as it is.',
    z.strictObject({
      eventId: id,
      summary: z.string().min(1).optional().describe('The new title'),
      start: start.optional(),
      end: end.optional(),
      addAttendees: people,
      removeAttendees: people,
      calendarId,
      ...details,
    }),
    writeAction('calendar.update_event'),
  ),
  calendar_respond_event: tool(
    'Answers an invitation. The organiser is told by mail.',
    z.strictObject({
      eventId: id,
      response: z.enum(['accepted', 'tentative', 'declined']),
      comment: z.string().optional(),
      calendarId,
    }),
    writeAction('calendar.respond_event'),
  ),
  calendar_delete_event: tool(
    'Deletes an event. The guests are told by mail.',
    z.strictObject({ eventId: id, calendarId }),
    writeAction('calendar.delete_event'),
  ),
};
