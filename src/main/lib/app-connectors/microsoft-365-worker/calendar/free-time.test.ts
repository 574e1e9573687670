import { expect, it } from 'vitest';
import { toLocalText } from '../tools/time.ts';
import { findFreeTime } from './free-time.ts';

const at = (text: string): number => new Date(text).getTime();

it('finds the gaps within working hours', () => {
  // Friday to Monday
  const free = findFreeTime(
    [
      { start: at('2027-01-01T13:00'), end: at('2027-01-01T17:40') },
      { start: at('2027-01-01T10:00'), end: at('2027-01-01T11:05') },
      { start: at('2027-01-01T10:30'), end: at('2027-01-01T10:45') },
      { start: at('2027-01-04T00:00'), end: at('2027-01-04T16:00') },
    ],
    {
      start: at('2027-01-01T09:20'),
      end: at('2027-01-05T00:00'),
      durationMs: 30 * 60_000,
      dayStart: 9,
      dayEnd: 18,
      includesWeekends: false,
    },
  );
  const texts = free.map(({ start, end }) =>
    [start, end].map((time) => toLocalText(new Date(time))),
  );
  expect(texts).toEqual([
    ['2027-01-01T09:30', '2027-01-01T10:00'],
    ['2027-01-01T11:15', '2027-01-01T13:00'],
    ['2027-01-04T16:00', '2027-01-04T18:00'],
  ]);
});
