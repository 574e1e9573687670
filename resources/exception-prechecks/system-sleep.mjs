// Tells whether a task failed because the computer had gone to sleep.
// Reads { occurredAt, sleeps: [{ from, to }] } from its input and writes { isCause, event }.
import { json } from 'node:stream/consumers';

// A connection that sleep has cut is noticed within this time after waking.
const noticeTime = 2 * 60_000;

const { occurredAt, sleeps } = await json(process.stdin);
const sleep = sleeps.findLast(
  ({ from, to }) => from <= occurredAt && occurredAt <= to + noticeTime,
);
console.log(
  JSON.stringify({ isCause: sleep !== undefined, event: sleep && `${sleep.from}-${sleep.to}` }),
);
