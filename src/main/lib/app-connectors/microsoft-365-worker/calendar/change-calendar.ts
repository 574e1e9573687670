import type {
  Attendee,
  Calendar,
  CalendarPermission,
  Event,
  ItemBody,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { formatRecipient } from '../mail/message-text.ts';
import { field, lines, textToHtml } from '../tools/text.ts';
import { isDateOnly, localTimeZone, parseTime, timeHint, toGraphTime } from '../tools/time.ts';
import { describeContent } from '../tools/describe-call.ts';
import { createTool, type ToolCall } from '../tools/tool.ts';
import { formatRecurrence, formatSpan } from './event-text.ts';
import { calendarPath } from './read-calendar.ts';
import { repeatInput, toRecurrence } from './recurrence.ts';

const eventInput = {
  subject: z.string(),
  start: z.string().describe(`${timeHint}; a date alone makes an all-day event`),
  end: z.string().describe(`${timeHint}, or the last day of an all-day event`),
  body: z.string().optional(),
  location: z.string().optional(),
  is_online: z.boolean().optional().describe('Adds a link for an online meeting'),
  reminder_minutes: z.int().min(0).optional(),
  show_as: z.enum(['free', 'tentative', 'busy', 'oof', 'workingElsewhere']).optional(),
};

const attendeesInput = z.array(z.email()).max(200).optional();

interface EventValues {
  subject?: string;
  start?: string;
  end?: string;
  body?: string;
  location?: string;
  is_online?: boolean;
  reminder_minutes?: number;
  show_as?: 'free' | 'tentative' | 'busy' | 'oof' | 'workingElsewhere';
}

export const changeCalendarTools = [
  createTool('ms_calendar_create_event', {
    description: 'Create an event, and invite people to it if there are attendees.',
    shape: {
      ...eventInput,
      attendees: attendeesInput,
      optional_attendees: attendeesInput,
      repeat: repeatInput,
      calendar_id: z.string().optional(),
    },
    run: async (input, { graph }) => {
      const { attendees = [], optional_attendees: optional = [], repeat, calendar_id: id } = input;
      const event = await graph.post<Event>(calendarPath(id, 'events'), {
        ...toEvent(input),
        recurrence: toRecurrence(repeat, input.start),
        attendees: [...toAttendees(attendees, 'required'), ...toAttendees(optional, 'optional')],
      });
      return lines(
        attendees.length + optional.length > 0
          ? 'The event was created and the invitations were sent.'
          : 'The event was created.',
        formatSpan(event),
        field('Join', event.onlineMeeting?.joinUrl),
        field('id', event.id),
      );
    },
    describe: async (
      { attendees = [], optional_attendees: optional = [], repeat, calendar_id: id, ...event },
      call,
    ) => ({
      ...(await describeCalendar(call, id ? graphPath`/me/calendars/${id}` : '/me/calendar')),
      recipients: [...attendees, ...optional],
      titles: [event.subject],
      content: lines(
        describeContent(event),
        field('Repeats', formatRecurrence(toRecurrence(repeat, event.start))),
      ),
    }),
  }),

  createTool('ms_calendar_update_event', {
    description:
      'Change an event. What you leave out stays as it is. Everybody invited is told. The id of a series changes all its events.',
    shape: {
      event_id: z.string(),
      ...eventInput,
      subject: eventInput.subject.optional(),
      start: eventInput.start.optional(),
      end: eventInput.end.optional(),
      add_attendees: attendeesInput,
      remove_attendees: attendeesInput,
    },
    run: async (input, { graph }) => {
      const { event_id: id, add_attendees: added = [], remove_attendees: removed = [] } = input;
      const path = graphPath`/me/events/${id}`;
      const change: Event = toEvent(input);
      if (input.body !== undefined) change.body = await keepMeetingLink(graph, id, input.body);
      if (added.length + removed.length > 0) {
        const { attendees } = await readEvent(graph, id);
        const gone = new Set([...removed, ...added].map((address) => address.toLowerCase()));
        change.attendees = [
          ...(attendees ?? []).filter(
            ({ emailAddress }) => !gone.has(emailAddress?.address?.toLowerCase() ?? ''),
          ),
          ...toAttendees(added, 'required'),
        ];
      }
      if (Object.keys(change).length === 0) throw new Error('Say what to change');
      const event = await graph.patch<Event>(path, change);
      return lines('The event was changed.', event.subject, formatSpan(event));
    },
    describe: async (input, call) => {
      const { event_id: id, add_attendees: added = [], remove_attendees: removed = [] } = input;
      const event = await readEvent(call.graph, id);
      const { titles, recipients } = describeEvent(event, added);
      const { subject } = input;
      return {
        ...(await describeCalendar(call, `${graphPath`/me/events/${id}`}/calendar`)),
        recipients,
        titles: subject ? [...titles, `→ ${subject}`] : titles,
        content: lines(...removed.map((address) => `− ${address}`), describeContent(input)),
      };
    },
  }),

  createTool('ms_calendar_respond', {
    description: 'Answer an invitation.',
    shape: {
      event_id: z.string(),
      answer: z.enum(['accept', 'tentative', 'decline']),
      comment: z.string().optional(),
      notify_organizer: z.boolean().default(true),
      proposed_start: z.string().optional().describe(`Not with "accept". ${timeHint}`),
      proposed_end: z.string().optional(),
    },
    run: async (input, { graph }) => {
      const { event_id: id, answer, comment, proposed_start: start, proposed_end: end } = input;
      if (Boolean(start) !== Boolean(end)) throw new Error('Propose both a start and an end');
      const action = answer === 'tentative' ? 'tentativelyAccept' : answer;
      await graph.post(`${graphPath`/me/events/${id}`}/${action}`, {
        comment,
        sendResponse: input.notify_organizer,
        ...(start &&
          end && { proposedNewTime: { start: toGraphTime(start), end: toGraphTime(end) } }),
      });
      return input.notify_organizer ? 'The answer was sent.' : 'The answer was saved.';
    },
    describe: async (input, { graph }) => {
      const { answer, comment, proposed_start: start, proposed_end: end } = input;
      const { subject, organizer } = await readEvent(graph, input.event_id);
      return {
        recipients: [formatRecipient(organizer)],
        titles: [subject ?? ''],
        content: lines(answer, describeContent({ start, end }), comment),
      };
    },
  }),

  createTool('ms_calendar_delete_event', {
    description:
      'Delete an event. If the user has invited people, the event is cancelled and they are told.',
    shape: {
      event_id: z.string(),
      comment: z.string().optional().describe('Text for the people invited'),
    },
    run: async ({ event_id: id, comment }, { graph }) => {
      const { isOrganizer, attendees } = await readEvent(graph, id);
      const path = graphPath`/me/events/${id}`;
      if (isOrganizer && attendees?.length) {
        await graph.post(`${path}/cancel`, { comment });
        return 'The event was cancelled, and the people invited were told.';
      }
      await graph.delete(path);
      return 'The event was deleted.';
    },
    describe: async ({ event_id: id, comment }, { graph }) => {
      const event = await readEvent(graph, id);
      const { titles, recipients } = describeEvent(event, []);
      return { titles, recipients: event.isOrganizer ? recipients : [], content: comment };
    },
  }),
];

/** Tells who else can read the events of a calendar, as far as the service says that. */
async function describeCalendar(
  { graph, runtime }: ToolCall,
  path: string,
): Promise<Pick<CallDescription, 'readers' | 'place' | 'calendar'>> {
  const found = await graph.get<Calendar>(path).catch(() => undefined);
  const { id, owner, name, isDefaultCalendar } = found ?? {};
  const calendar = (!isDefaultCalendar && name) || undefined;
  const isOwn = owner?.address?.toLowerCase() === runtime.auth.accountHint?.toLowerCase();
  const others = owner && !isOwn ? [formatRecipient({ emailAddress: owner })] : [];
  try {
    const permissions = await graph.getAll<CalendarPermission>(`${path}/calendarPermissions`);
    const readers = permissions
      .filter(({ role }) => role !== 'none' && role !== 'freeBusyRead')
      .map(formatRecipient);
    return { readers: [...others, ...readers], place: id, calendar };
  } catch {
    return { readers: others.length > 0 ? others : undefined, calendar };
  }
}

function readEvent(graph: GraphClient, id: string): Promise<Event> {
  return graph.get(graphPath`/me/events/${id}`, {
    $select: 'subject,start,end,isAllDay,isOrganizer,organizer,attendees,recurrence',
  });
}

function describeEvent(event: Event, added: string[]) {
  return {
    recipients: [...(event.attendees ?? []).map(formatRecipient), ...added],
    titles: [
      lines(
        `${event.subject ?? ''}, ${formatSpan(event)}`,
        field('Repeats', formatRecurrence(event.recurrence)),
      ),
    ],
  };
}

/** The text of an online meeting ends with its link. Without that part, the service would end the meeting. */
async function keepMeetingLink(graph: GraphClient, id: string, text: string): Promise<ItemBody> {
  const event = await graph.get<Event>(graphPath`/me/events/${id}`, {
    $select: 'isOnlineMeeting,onlineMeeting,body',
  });
  const old = event.body?.content;
  if (!event.isOnlineMeeting || !old) return { contentType: 'text', content: text };
  // A line of underscores separates the two. The user's text may have such lines too.
  const [address] = event.onlineMeeting?.joinUrl?.split('?') ?? [];
  const link = address ? old.lastIndexOf(address) : -1;
  const separators = Array.from(old.matchAll(/_{20,}/g), ({ index }) => index);
  const start = link === -1 ? separators[0] : separators.findLast((index) => index < link);
  const invitation = old.slice(start ?? 0);
  return { contentType: 'html', content: `<div>${textToHtml(text)}</div><br>${invitation}` };
}

/** Returns only the properties that have a value. */
function toEvent(values: EventValues): Event {
  const { subject, start, end, body, location, is_online: isOnline } = values;
  return {
    ...(subject !== undefined && { subject }),
    ...toSpan(start, end),
    ...(body !== undefined && { body: { contentType: 'text', content: body } }),
    ...(location !== undefined && { location: { displayName: location } }),
    ...(isOnline !== undefined && { isOnlineMeeting: isOnline }),
    ...(values.reminder_minutes !== undefined && {
      isReminderOn: true,
      reminderMinutesBeforeStart: values.reminder_minutes,
    }),
    ...(values.show_as && { showAs: values.show_as }),
  };
}

function toSpan(start: string | undefined, end: string | undefined): Event {
  if (start === undefined && end === undefined) return {};
  if (start === undefined || end === undefined) throw new Error('Give both start and end');
  if (isDateOnly(start) !== isDateOnly(end)) {
    throw new Error('Write both start and end with a time, or both without');
  }
  const isAllDay = isDateOnly(start);
  const last = parseTime(end);
  // The service wants the midnight after the last day.
  if (isAllDay) last.setDate(last.getDate() + 1);
  if (last <= parseTime(start)) throw new Error('The end must be after the start');
  if (!isAllDay) return { isAllDay, start: toGraphTime(start), end: toGraphTime(end) };
  const timeZone = localTimeZone();
  const endDay = new Date(`${end}T00:00Z`);
  endDay.setUTCDate(endDay.getUTCDate() + 1);
  return {
    isAllDay,
    start: { dateTime: `${start}T00:00:00`, timeZone },
    end: { dateTime: `${endDay.toISOString().slice(0, 10)}T00:00:00`, timeZone },
  };
}

function toAttendees(addresses: string[], type: 'required' | 'optional'): Attendee[] {
  return addresses.map((address) => ({ type, emailAddress: { address } }));
}
