import type {
  Calendar,
  DateTimeTimeZone,
  Event,
  ScheduleInformation,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import type { GraphClient } from '../graph/graph-client.ts';
import { GraphError } from '../graph/graph-error.ts';
import { graphPath, quote } from '../graph/graph-path.ts';
import { formatRecipient, textBodies } from '../mail/message-text.ts';
import { field, lines, sliceText } from '../tools/text.ts';
import { dateHint, parseRangeEnd, parseTime, toLocalText } from '../tools/time.ts';
import { createTool, formatPage, limitInput, pageInput } from '../tools/tool.ts';
import {
  eventFields,
  formatAttendee,
  formatEvent,
  formatRecurrence,
  formatSpan,
} from './event-text.ts';
import { findFreeTime, type Span } from './free-time.ts';

const dayMs = 24 * 60 * 60_000;

export const readCalendarTools = [
  createTool('ms_calendar_list_calendars', {
    description: 'List the calendars of the user, including shared ones.',
    shape: { page: pageInput },
    run: async ({ page }, call) => {
      const found = page
        ? await call.graph.getPage<Calendar>(call.openPage(page))
        : await call.graph.getPage<Calendar>('/me/calendars', { $top: 50 });
      return formatPage(call, found, ({ name, isDefaultCalendar, canEdit, owner, id }) =>
        lines(
          `${name}${isDefaultCalendar ? ' [default]' : ''}${canEdit ? '' : ' [read only]'}`,
          field('Owner', owner?.address),
          field('id', id),
        ),
      );
    },
  }),

  createTool('ms_calendar_list_events', {
    description: 'List the events in a span of time, by default from today for seven days.',
    shape: {
      start: z.string().optional().describe(dateHint),
      end: z.string().optional().describe(dateHint),
      subject: z.string().optional().describe('Only events with these words in their subject'),
      calendar_id: z.string().optional(),
      limit: limitInput(25),
      page: pageInput,
    },
    run: async ({ start, end, subject, calendar_id: id, limit, page }, call) => {
      if (page) {
        return formatPage(call, await call.graph.getPage<Event>(call.openPage(page)), formatEvent);
      }
      const from = start ? parseTime(start) : new Date(new Date().setHours(0, 0, 0, 0));
      // Not every day has 24 hours.
      const to = end ? parseRangeEnd(end) : new Date(new Date(from).setDate(from.getDate() + 7));
      const found = await call.graph.getPage<Event>(calendarPath(id, 'calendarView'), {
        startDateTime: from.toISOString(),
        endDateTime: to.toISOString(),
        $filter: subject && `contains(subject,${quote(subject)})`,
        $orderby: 'start/dateTime',
        $select: eventFields,
        $top: limit,
      });
      const empty = `No events from ${toLocalText(from)} to ${toLocalText(to)}.`;
      return formatPage(call, found, formatEvent, empty);
    },
  }),

  createTool('ms_calendar_get_event', {
    description: 'Read an event with its text, everybody invited and their answers.',
    shape: { event_id: z.string(), offset: z.int().min(0).optional() },
    run: async ({ event_id: id, offset }, { graph }) => {
      const event = await graph.get<Event>(
        graphPath`/me/events/${id}`,
        { $select: `${eventFields},body,onlineMeeting,webLink,recurrence` },
        { prefer: textBodies },
      );
      return lines(
        event.subject || '(no subject)',
        formatSpan(event),
        event.isCancelled && 'This event is cancelled.',
        field('Where', event.location?.displayName),
        field('Organizer', formatRecipient(event.organizer)),
        field('Join', event.onlineMeeting?.joinUrl),
        field('Repeats', formatRecurrence(event.recurrence)),
        field('Series', event.seriesMasterId),
        Boolean(event.attendees?.length) &&
          `Invited:\n${event.attendees?.map(formatAttendee).join('\n')}`,
        `\n${sliceText(event.body?.content?.trim() ?? '', offset)}`,
      );
    },
  }),

  createTool('ms_calendar_find_time', {
    description:
      'Find times at which the user is free, and colleagues too if their addresses are given.',
    shape: {
      duration_minutes: z.int().min(5).max(1440).default(30),
      start: z.string().optional().describe(dateHint),
      end: z.string().optional().describe(dateHint),
      attendees: z.array(z.email()).max(20).optional(),
      day_start: z.int().min(0).max(23).default(9).describe('Earliest hour'),
      day_end: z.int().min(1).max(24).default(18).describe('Latest hour'),
      weekends: z.boolean().default(false),
    },
    run: async (input, { graph }) => {
      const { attendees = [] } = input;
      const from = input.start ? parseTime(input.start).getTime() : Date.now();
      const to = input.end ? parseRangeEnd(input.end).getTime() : from + 7 * dayMs;
      if (to - from > 62 * dayMs) throw new Error('Choose a span of at most 62 days');
      const range = { start: Math.max(from, Date.now()), end: to };
      if (range.start >= range.end) throw new Error('This span of time is over');
      const own = await readOwnBusyTimes(graph, range);
      const others = await readColleagues(graph, attendees, range);
      const free = findFreeTime([...own, ...others.busy], {
        ...range,
        durationMs: input.duration_minutes * 60_000,
        dayStart: input.day_start,
        dayEnd: input.day_end,
        includesWeekends: input.weekends,
      });
      const shown = free.slice(0, 30).map(({ start, end }) => {
        return `${toLocalText(new Date(start))} to ${toLocalText(new Date(end))}`;
      });
      return lines(
        shown.join('\n') || 'There is no common free time in this span.',
        free.length > shown.length && 'There is more: choose a later start.',
        others.unknown.length > 0 &&
          `Not considered, because their calendars cannot be read: ${others.unknown.join(', ')}`,
      );
    },
  }),
];

export function calendarPath(calendarId: string | undefined, list: string): string {
  return calendarId ? graphPath`/me/calendars/${calendarId}` + `/${list}` : `/me/${list}`;
}

async function readOwnBusyTimes(graph: GraphClient, { start, end }: Span): Promise<Span[]> {
  const query = {
    startDateTime: new Date(start).toISOString(),
    endDateTime: new Date(end).toISOString(),
    $select: 'start,end,showAs,isAllDay,isCancelled',
    $top: 200,
  };
  // Time would count as free if its event were left out.
  const events = await graph.getAll<Event>('/me/calendarView', query, { maxItems: Infinity });
  return events
    .filter(({ showAs, isCancelled }) => isBusy(showAs) && !isCancelled)
    .map(({ start: first, end: last, isAllDay }) =>
      // An all-day event is stored as midnight in UTC but means the local day.
      isAllDay
        ? { start: toMidnight(first), end: toMidnight(last) }
        : { start: toInstant(first), end: toInstant(last) },
    );
}

async function readColleagues(
  graph: GraphClient,
  addresses: string[],
  { start, end }: Span,
): Promise<{ busy: Span[]; unknown: string[] }> {
  if (addresses.length === 0) return { busy: [], unknown: [] };
  const request = {
    schedules: addresses,
    startTime: { dateTime: new Date(start).toISOString().slice(0, 19), timeZone: 'UTC' },
    endTime: { dateTime: new Date(end).toISOString().slice(0, 19), timeZone: 'UTC' },
    availabilityViewInterval: 30,
  };
  let answer: { value: ScheduleInformation[] };
  try {
    answer = await graph.post('/me/calendar/getSchedule', request);
  } catch (error) {
    // Personal accounts cannot ask for the times of others.
    if (error instanceof GraphError) return { busy: [], unknown: addresses };
    throw error;
  }
  return {
    busy: answer.value.flatMap(({ scheduleItems }) =>
      (scheduleItems ?? [])
        .filter(({ status }) => isBusy(status))
        .map((item) => ({ start: toInstant(item.start), end: toInstant(item.end) })),
    ),
    unknown: answer.value.filter(({ error }) => error).map(({ scheduleId }) => scheduleId ?? ''),
  };
}

function isBusy(status: string | null | undefined): boolean {
  return status !== 'free' && status !== 'workingElsewhere';
}

function toInstant(time: DateTimeTimeZone | null | undefined): number {
  return Date.parse(`${time?.dateTime ?? ''}Z`);
}

function toMidnight(time: DateTimeTimeZone | null | undefined): number {
  return parseTime(time?.dateTime?.slice(0, 10) ?? '').getTime();
}
