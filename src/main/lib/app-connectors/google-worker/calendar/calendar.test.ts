import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';
import { buildEventLink } from './event-summary.ts';
import { getDayBoundsInTimeZone, parseZonedTime } from './zoned-time.ts';

const events = '/calendar/v3/calendars/primary/events';

test.each([
  // Clocks go forward at 2:00, so the day has 23 hours.
  ['Europe/Berlin', '2026-03-29T10:00:00Z', '2026-03-28T23:00:00.000Z', '2026-03-29T22:00:00.000Z'],
  ['Europe/Berlin', '2026-10-25T10:00:00Z', '2026-10-24T22:00:00.000Z', '2026-10-25T23:00:00.000Z'],
  // Clocks go forward at midnight, so the day begins at 1:00.
  ['Africa/Cairo', '2026-04-24T10:00:00Z', '2026-04-23T22:00:00.000Z', '2026-04-24T21:00:00.000Z'],
  ['Asia/Shanghai', '2026-12-27T17:00:00Z', '2026-12-27T16:00:00.000Z', '2026-12-28T16:00:00.000Z'],
  ['Asia/Kolkata', '2026-01-01T00:00:00Z', '2025-12-31T18:30:00.000Z', '2026-01-01T18:30:00.000Z'],
])('finds the bounds of the day in %s at %s', (timeZone, now, timeMin, timeMax) => {
  expect(getDayBoundsInTimeZone(timeZone, new Date(now))).toEqual({ timeMin, timeMax });
});

test('reads times with and without an offset', () => {
  const parse = (text: string) => parseZonedTime(text, 'Asia/Shanghai').toISOString();
  expect(parse('2026-03-02T14:00')).toBe('2026-03-02T06:00:00.000Z');
  expect(parse('2026-03-02T14:00:00+01:00')).toBe('2026-03-02T13:00:00.000Z');
  expect(parse('2026-03-02')).toBe('2026-03-01T16:00:00.000Z');
  expect(() => parse('tomorrow')).toThrow('not "tomorrow"');
});

test('books a meeting, finds it and deletes it', async () => {
  const now = Date.parse('2026-12-27T17:00:00Z');
  const { google, call, control } = await startTestWorker({ now: () => now });
  const meeting = {
    summary: '季度会议',
    start: '2026-12-28T10:00',
    end: '2026-12-28T11:00',
    attendees: ['bob@example.com'],
    addMeetLink: true,
  };
  const { event } = await call('calendar_create_event', meeting);
  const [created] = google.received(`POST ${events}`);
  expect(created?.query.get('sendUpdates')).toBe('all');
  expect(created?.body).toMatchObject({
    start: { dateTime: '2026-12-28T10:00:00', timeZone: 'Asia/Shanghai' },
    attendees: [{ email: 'bob@example.com' }],
    conferenceData: { createRequest: {} },
  });
  const found = await call('calendar_search_events', { q: '季度', maxResults: 1000 });
  expect(found.events).toMatchObject([{ id: event.id, summary: '季度会议' }]);
  expect(google.received(`GET ${events}`)[0]?.query.get('maxResults')).toBe('250');
  // The last day is part of the search.
  await call('calendar_search_events', { timeMin: '2026-12-28', timeMax: '2026-12-28' });
  const day = google.received(`GET ${events}`)[1]?.query;
  expect(day?.get('timeMin')).toBe('2026-12-27T16:00:00.000Z');
  expect(day?.get('timeMax')).toBe('2026-12-28T16:00:00.000Z');

  // The emulator cannot read a single event.
  google.answer(`GET ${events}/${event.id}`, () => ({
    body: {
      summary: '季度会议',
      start: { date: '2026-12-28' },
      attendees: [{ email: 'b@x.y' }],
      recurrence: ['RRULE:FREQ=WEEKLY'],
    },
  }));
  const input = { eventId: event.id };
  const update = { ...input, start: '2026-12-29T09:00', end: '2026-12-29T10:00', summary: '月会' };
  const question = { tool: 'calendar_update_event', arguments: update };
  expect(await control('DESCRIBE_CALL', question)).toEqual({
    recipients: ['b@x.y'],
    readers: [],
    place: 'calendar primary',
    titles: ['季度会议 (2026-12-28)', '月会'],
    content: '2026-12-29 09:00 – 2026-12-29 10:00\n\nRRULE:FREQ=WEEKLY',
  });
  expect(await call('calendar_delete_event', input)).toEqual({
    status: 'deleted',
    eventId: event.id,
  });
  await expect(call('calendar_delete_event', input)).rejects.toThrow(
    'Calendar delete_event API error 404',
  );
});

test.each([
  [{ start: '2026-12-28', end: '2026-12-31' }, '2026-12-28 – 2026-12-30'],
  [{ start: '2026-12-28', end: '2026-12-29' }, '2026-12-28'],
  [{ start: '2026-12-28T09:00' }, '2026-12-28 09:00'],
])('asks about the days that an event takes: %j', async (times, content) => {
  const { control } = await startTestWorker();
  const question = { tool: 'calendar_create_event', arguments: { summary: '休假', ...times } };
  expect(await control('DESCRIBE_CALL', question)).toMatchObject({ content });
});

test('changes only what is named, and keeps the answers of the other guests', async () => {
  const { google, call } = await startTestWorker();
  const attendees = [
    { email: 'Ann@example.com', self: true, responseStatus: 'needsAction' },
    { email: 'bob@example.com', responseStatus: 'accepted' },
    { email: 'carl@example.com', responseStatus: 'declined' },
  ];
  google.answer(`GET ${events}/e1`, () => ({ body: { attendees } }));
  google.answer(`PATCH ${events}/e1`, ({ body }) => ({ body }));
  const change = {
    eventId: 'e1',
    location: 'Room 2',
    addAttendees: ['dora@example.com', 'BOB@example.com'],
    removeAttendees: ['carl@example.com'],
  };
  await call('calendar_update_event', change);
  await call('calendar_respond_event', { eventId: 'e1', response: 'accepted' });
  const [update, response] = google.received(`PATCH ${events}/e1`).map(({ body }) => body);
  expect(update).toEqual({
    location: 'Room 2',
    attendees: [attendees[0], { email: 'dora@example.com' }, attendees[1]],
  });
  expect(response).toEqual({
    attendeesOmitted: true,
    attendees: [{ email: 'Ann@example.com', responseStatus: 'accepted' }],
  });
  await expect(call('calendar_update_event', { eventId: 'e1' })).rejects.toThrow(
    'at least one field',
  );
});

test.each([
  [
    { dateTime: '2026-12-28T10:00:00+08:00' },
    { dateTime: '2026-12-28T11:30:00+08:00' },
    '2026-12-29T08:00',
    { dateTime: '2026-12-29T01:30:00.000Z', timeZone: 'Asia/Shanghai', date: null },
  ],
  [
    { date: '2026-12-28' },
    { date: '2026-12-30' },
    '2027-01-04',
    { date: '2027-01-06', dateTime: null },
  ],
])('keeps the length of an event that moves from %j', async (start, end, next, expected) => {
  const { google, call } = await startTestWorker();
  google.answer(`GET ${events}/e1`, () => ({ body: { start, end } }));
  google.answer(`PATCH ${events}/e1`, ({ body }) => ({ body }));
  await call('calendar_update_event', { eventId: 'e1', start: next });
  expect(google.received(`PATCH ${events}/e1`)[0]?.body.end).toEqual(expected);
  const other = next.length > 10 ? '2027-01-04' : '2027-01-04T08:00';
  const change = call('calendar_update_event', { eventId: 'e1', start: other });
  await expect(change).rejects.toThrow("Name the 'end' too");
});

test('finds the times in the working day at which everybody is free', async () => {
  let now = Date.parse('2026-12-25T00:00:00Z');
  const { google, call } = await startTestWorker({ now: () => now });
  google.answer('POST /calendar/v3/freeBusy', () => ({
    body: {
      calendars: {
        primary: { busy: [{ start: '2026-12-28T02:00:00Z', end: '2026-12-28T03:30:00Z' }] },
        'bob@example.com': {
          busy: [
            { start: '2026-12-28T03:00:00Z', end: '2026-12-28T09:45:00Z' },
            { start: '2026-12-25T00:00:00Z', end: '2026-12-25T12:00:00Z' },
          ],
        },
        'carl@else.where': { errors: [{ reason: 'notFound' }] },
      },
    },
  }));
  const search = {
    attendees: ['bob@example.com', 'carl@else.where'],
    timeMin: '2026-12-25',
    timeMax: '2026-12-29T10:00',
    durationMinutes: 30,
  };
  // The 26th and 27th are a weekend. Clocks in Shanghai are 8 hours ahead.
  expect(await call('calendar_find_free_time', search)).toMatchObject({
    free: [
      { start: '2026-12-28T01:00:00.000Z', end: '2026-12-28T02:00:00.000Z' },
      { start: '2026-12-29T01:00:00.000Z', end: '2026-12-29T02:00:00.000Z' },
    ],
    unknown: ['carl@else.where'],
  });
  now = Date.parse('2026-12-29T01:20:00Z');
  expect((await call('calendar_find_free_time', search)).free).toMatchObject([
    { start: '2026-12-29T01:30:00.000Z', end: '2026-12-29T02:00:00.000Z' },
  ]);
});

test("lists today's events in the zone that is asked for", async () => {
  const { google, call } = await startTestWorker({ now: () => Date.parse('2026-12-27T17:00:00Z') });
  google.answer(`GET ${events}`, () => ({
    body: { items: [{ id: 'e', organizer: { email: 'b' } }] },
  }));
  const today = await call('calendar_list_today');
  expect(today).toMatchObject({
    timeMin: '2026-12-27T16:00:00.000Z',
    events: [{ id: 'e', organizer: 'b', attendeeCount: 0 }],
  });
});

test('reads several events, and reports one that fails on its own', async () => {
  const { google, call } = await startTestWorker();
  const htmlLink = 'https://www.google.com/calendar/event?eid=abc';
  google.answer(`GET ${events}/a`, () => ({ body: { id: 'a', htmlLink, start: { date: 'x' } } }));
  google.answer(`GET ${events}/b`, () => ({ status: 404 }));
  const read = await call('calendar_get_events', { eventIds: ['a', 'b'] });
  expect(read.events).toMatchObject([
    { id: 'a', start: 'x', link: 'https://calendar.google.com/calendar/event?eid=abc' },
    { eventId: 'b', error: 'HTTP 404' },
  ]);
  expect(buildEventLink({ htmlLink: 'https://x.y/z' })).toBe('https://x.y/z');
});
