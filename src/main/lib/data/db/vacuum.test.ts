import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { vacuumFreelist, vacuumFreelistWithinBudget } from './vacuum.ts';

it('frees pages in batches until the budget is spent or the low-water mark is reached', async () => {
  const { $client } = openTestDatabase();
  const vacuum = (options: object) => vacuumFreelistWithinBudget($client, options).stoppedBy;
  expect(vacuum({})).toBe('no-freelist');
  $client.exec('CREATE TABLE filler (data blob); INSERT INTO filler VALUES (zeroblob(20000000))');
  $client.exec('DROP TABLE filler');
  const small = { lowWaterBytes: 0, batchPages: 10, maxMs: Infinity };
  expect(vacuumFreelistWithinBudget($client, { ...small, maxBatches: 2 })).toMatchObject({
    batches: 2,
    freedBytes: 20 * 4096,
    stoppedBy: 'max-batches',
  });
  expect(vacuum({ ...small, maxMs: 0 })).toBe('max-ms');
  await vacuumFreelist();
  expect(vacuum({})).toBe('low-water');
  const kept = $client.pragma('freelist_count', { simple: true });
  expect(kept).toBeGreaterThan(1000);
  expect(kept).toBeLessThan(2100);
  expect(vacuum({ ...small, maxBatches: Infinity })).toBe('low-water');
  expect($client.pragma('freelist_count', { simple: true })).toBe(0);
});
