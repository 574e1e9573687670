import { expect } from 'vitest';

/** Waits for a fact. A busy computer takes its time; only what never comes is a failure. */
export const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 15_000 });
