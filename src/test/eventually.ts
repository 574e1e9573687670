import { expect } from 'vitest';

/** Polls until an assertion holds. The time-out is generous, so that a busy machine does not fail the test. */
export const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 });
