import type { Attendee, Event, PatternedRecurrence } from '@microsoft/microsoft-graph-types';
import { formatRecipient } from '../mail/message-text.ts';
import { field, lines } from '../tools/text.ts';
import { formatDay, formatTime } from '../tools/time.ts';

export const eventFields =
  'id,subject,start,end,isAllDay,isCancelled,isOrganizer,organizer,location,showAs,type,seriesMasterId,responseStatus,isOnlineMeeting,attendees';

const answers = new Map([
  ['accepted', 'accepted'],
  ['tentativelyAccepted', 'tentative'],
  ['declined', 'declined'],
  ['organizer', 'organizer'],
]);

/** Formats an event for a list. */
export function formatEvent(event: Event): string {
  const marks = [
    event.isCancelled && 'cancelled',
    event.showAs && event.showAs !== 'busy' && event.showAs,
    event.isOnlineMeeting && 'online',
    event.type && event.type !== 'singleInstance' && 'repeated',
    event.responseStatus?.response === 'notResponded' && 'not answered yet',
  ].filter(Boolean);
  const count = event.attendees?.length;
  return lines(
    `${event.subject || '(no subject)'}${marks.length > 0 ? ` [${marks.join(', ')}]` : ''}`,
    formatSpan(event),
    field('Where', event.location?.displayName),
    !event.isOrganizer && field('Organizer', formatRecipient(event.organizer)),
    Boolean(count) && `${count} invited`,
    field('id', event.id),
  );
}

export function formatSpan({ start, end, isAllDay }: Event): string {
  if (!isAllDay) return `${formatTime(start)} to ${formatTime(end)}`;
  // The end of an all-day event is the midnight after it.
  const last = new Date(`${formatDay(end)}T00:00Z`);
  last.setUTCDate(last.getUTCDate() - 1);
  const lastDay = last.toISOString().slice(0, 10);
  const firstDay = formatDay(start);
  return firstDay === lastDay ? `${firstDay}, all day` : `${firstDay} to ${lastDay}, all day`;
}

export function formatAttendee(attendee: Attendee): string {
  const answer = answers.get(attendee.status?.response ?? '') ?? 'no answer';
  const role = attendee.type === 'optional' ? ', optional' : '';
  return `- ${formatRecipient(attendee)} (${answer}${role})`;
}

export function formatRecurrence(recurrence: PatternedRecurrence | null | undefined) {
  const { pattern, range } = recurrence ?? {};
  if (!pattern) return undefined;
  const days = pattern.daysOfWeek?.length ? ` on ${pattern.daysOfWeek.join(', ')}` : '';
  const end =
    range?.type === 'endDate'
      ? ` until ${range.endDate}`
      : range?.type === 'numbered'
        ? `, ${range.numberOfOccurrences} times`
        : '';
  return `${pattern.type}, interval ${pattern.interval}${days}${end}`;
}
