import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { vacuumFreelistWithinBudget } from './vacuum.ts';

it('gives freed space back step by step, until its budget is spent or enough is free', () => {
  const { $client } = openTestDatabase();
  const vacuum = (options: object) => vacuumFreelistWithinBudget($client, options).stoppedBy;
  expect(vacuum({})).toBe('no-freelist');
  $client.exec('CREATE TABLE filler (data blob); INSERT INTO filler VALUES (zeroblob(4000000))');
  $client.exec('DROP TABLE filler');
  expect(vacuum({})).toBe('low-water');
  const small = { lowWaterBytes: 0, batchPages: 10, maxMs: Infinity };
  expect(vacuumFreelistWithinBudget($client, { ...small, maxBatches: 2 })).toMatchObject({
    batches: 2,
    freedBytes: 20 * 4096,
    stoppedBy: 'max-batches',
  });
  expect(vacuum({ ...small, maxMs: 0 })).toBe('max-ms');
  expect(vacuum({ ...small, maxBatches: Infinity })).toBe('low-water');
  expect($client.pragma('freelist_count', { simple: true })).toBe(0);
});
