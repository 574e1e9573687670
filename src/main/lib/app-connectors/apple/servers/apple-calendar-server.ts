import * as z from 'zod';
import { jxa, type JxaScript } from '../jxa/script.ts';
import { AppleMcpServer, type AppleServerDeps, defineAppleTool } from './apple-mcp-server.ts';
import { ResultCache } from './result-cache.ts';
import { dateText, pageInput, requiredText, selectPage, toMoment } from './tool-inputs.ts';

const MAX_EVENTS_PER_CALENDAR = 100;
const slowTimeoutMs = 60_000;

const event = {
  eventTitle: requiredText,
  eventDate: dateText.describe('The ISO date of the day on which the event takes place'),
  calendarName: requiredText.optional(),
};
const describeEvent = jxa`const describe = (calendar, item) => ({
  title: read(() => item.summary()),
  start: read(() => item.startDate()),
  end: read(() => item.endDate()),
  allDay: read(() => item.alldayEvent()),
  location: read(() => item.location()) || null,
  calendar: read(() => calendar.name()),
});`;

interface ListedEvent {
  start: string | null;
}

export class AppleCalendarMcpServer extends AppleMcpServer {
  readonly #cache = new ResultCache();

  protected readonly tools = {
    list_calendars: defineAppleTool({
      description: 'List the calendars',
      input: z.strictObject({}),
      isReadOnly: true,
      run: () =>
        this.#cache.get('calendars', () =>
          this.run(jxa`return Application("Calendar").calendars().map((calendar) => ({
  name: read(() => calendar.name()),
  uid: read(() => calendar.uid()),
  description: read(() => calendar.description()) || null,
  writable: read(() => calendar.writable()),
}));`),
        ),
    }),
    list_events: defineAppleTool({
      description:
        'List the events between two dates, in one calendar or in all. A repeating event appears only on its first day.',
      input: z.strictObject({
        startDate: dateText,
        endDate: dateText,
        calendarName: requiredText.optional(),
        ...pageInput,
      }),
      isReadOnly: true,
      run: async ({ startDate, endDate, calendarName, ...page }) => {
        const key = JSON.stringify(['events', startDate, endDate, calendarName]);
        const events = await this.#cache.get(key, async () => {
          const found = (await this.run(
            listEvents({ startDate, endDate, calendarName }),
            slowTimeoutMs,
          )) as ListedEvent[];
          return found.toSorted((a, b) => (a.start ?? '').localeCompare(b.start ?? ''));
        });
        return selectPage(events, page);
      },
    }),
    get_event_details: defineAppleTool({
      description: "Read an event's details, with notes and guests",
      input: z.strictObject(event),
      isReadOnly: true,
      run: (input) =>
        this.run(
          jxa`${findEvent(input)}
${describeEvent}
return {
  ...describe(calendar, item),
  notes: read(() => item.description()) || null,
  url: read(() => item.url()) || null,
  recurrence: read(() => item.recurrence()) || null,
  guests: read(() => item.attendees().map((guest) => ({
    name: read(() => guest.displayName()),
    email: read(() => guest.email()),
    status: read(() => guest.participationStatus()),
  }))),
};`,
          slowTimeoutMs,
        ),
    }),
    create_event: defineAppleTool({
      description: 'Create an event in a calendar, or in the first one that can be changed',
      input: z.strictObject({
        title: requiredText,
        startDate: dateText,
        endDate: dateText,
        calendarName: requiredText.optional(),
        allDay: z.boolean().default(false),
        location: z.string().optional(),
        notes: z.string().optional(),
      }),
      run: ({ title, startDate, endDate, calendarName, allDay, location, notes }) => {
        const [start, end] = [toMoment(startDate), toMoment(endDate, { isEnd: true })];
        if (Date.parse(end) < Date.parse(start)) throw new Error('The event ends before it starts');
        return this.#write(jxa`${selectCalendars(calendarName)}
const calendar = calendars.find((candidate) => read(() => candidate.writable()) === true);
if (!calendar) throw new Error("There is no calendar that can be changed");
const properties = { summary: ${title}, startDate: new Date(${start}), endDate: new Date(${end}) };
${allDay ? jxa`properties.alldayEvent = true;` : undefined}
${location ? jxa`properties.location = ${location};` : undefined}
${notes ? jxa`properties.description = ${notes};` : undefined}
calendar.events.push(app.Event(properties));
return { success: true, title: ${title}, calendar: calendar.name() };`);
      },
    }),
    delete_event: defineAppleTool({
      description: 'Delete an event. A repeating event goes with all its repetitions.',
      input: z.strictObject(event),
      run: (input) =>
        this.#write(jxa`${findEvent(input)}
app.delete(item);
return { success: true, deleted: ${input.eventTitle} };`),
    }),
  };

  constructor(deps: AppleServerDeps) {
    const description = 'Apple Calendar integration for managing events on macOS';
    super({ appName: 'Calendar', name: 'builtin_apple_calendar', description }, deps);
  }

  #write(body: JxaScript): Promise<unknown> {
    const isObsolete = (key: string): boolean => key !== 'calendars';
    return this.#cache.change(isObsolete, () => this.run(body, slowTimeoutMs));
  }
}

function selectCalendars(calendarName: string | undefined): JxaScript {
  if (calendarName === undefined) {
    return jxa`const app = Application("Calendar");
const calendars = app.calendars();`;
  }
  return jxa`const app = Application("Calendar");
const calendars = app.calendars.whose({ name: ${calendarName} })();
if (calendars.length === 0) throw new Error(${`Calendar not found: ${calendarName}`});`;
}

function listEvents(range: {
  startDate: string;
  endDate: string;
  calendarName: string | undefined;
}): JxaScript {
  return jxa`${selectCalendars(range.calendarName)}
${describeEvent}
const range = { _and: [
  { startDate: { _lessThanEquals: new Date(${toMoment(range.endDate, { isEnd: true })}) } },
  { endDate: { _greaterThan: new Date(${toMoment(range.startDate)}) } },
] };
return calendars.flatMap((calendar) =>
  calendar.events.whose(range)().slice(0, ${MAX_EVENTS_PER_CALENDAR}).map((item) => describe(calendar, item)));`;
}

/** Finds the first event with that title on the day. One that ended at the midnight before is not on it. */
function findEvent(wanted: {
  eventTitle: string;
  eventDate: string;
  calendarName?: string | undefined;
}): JxaScript {
  const { eventTitle, eventDate, calendarName } = wanted;
  return jxa`${selectCalendars(calendarName)}
const dayStart = new Date(${toMoment(eventDate)});
dayStart.setHours(0, 0, 0, 0);
const dayEnd = new Date(dayStart);
dayEnd.setHours(23, 59, 59);
const filter = { _and: [
  { summary: ${eventTitle} },
  { startDate: { _lessThanEquals: dayEnd } },
  { endDate: { _greaterThan: dayStart } },
] };
let calendar, item;
for (const candidate of calendars) {
  item = candidate.events.whose(filter)()[0];
  if (item) { calendar = candidate; break; }
}
if (!item) throw new Error(${`Event not found: ${eventTitle}`});`;
}
