import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { vacuumFreelist } from './vacuum.ts';

it('gives freed space back, but for what is soon needed again', async () => {
  const { $client } = openTestDatabase();
  const countPages = () => $client.pragma('page_count', { simple: true }) as number;
  $client.exec('CREATE TABLE filler (data blob); INSERT INTO filler VALUES (zeroblob(20000000))');
  const before = countPages();
  $client.exec('DROP TABLE filler');
  await vacuumFreelist();
  expect(before - countPages()).toBeGreaterThan(2500);
  expect($client.pragma('freelist_count', { simple: true })).toBeGreaterThan(1000);
});
