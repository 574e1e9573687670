import { expect, it } from 'vitest';
import { formatFeedbackTime } from './feedback-time.ts';

const now = new Date('2024-03-01T01:30:00Z');

it.each([
  ['2024-03-01T00:05:00Z', 'UTC', 'Today 00:05'],
  ['2024-02-29T23:59:00Z', 'UTC', 'Yesterday 23:59'],
  ['2024-02-29T23:59:00Z', 'Asia/Shanghai', 'Today 07:59'],
  ['2024-03-01T00:05:00Z', 'America/New_York', 'Today 19:05'],
  ['2024-02-28T08:07:00Z', 'UTC', '2024/02/28 08:07'],
  ['2024-03-02T08:07:00Z', 'UTC', '2024/03/02 08:07'],
  ['soon', 'UTC', 'soon'],
])('shows %s in %s as %s', (text, timeZone, expected) => {
  expect(formatFeedbackTime(text, 'en', timeZone, now)).toBe(expected);
});

it('uses the words of the language', () => {
  expect(formatFeedbackTime('2024-03-01T00:05:00Z', 'zh', 'UTC', now)).toBe('今天 00:05');
});
