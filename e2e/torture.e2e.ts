import { expect, it } from 'vitest';
import { Torture } from '../bench/torture/torture.ts';

it('loses nothing and leaves nothing behind, whatever dies while people work', async () => {
  const happened: string[] = [];
  await new Torture({
    seed: 1,
    accidents: ['start', 'browser', 'services', 'child', 'quit'],
    longestWork: 800,
    say: (text) => void happened.push(text),
  }).run();
  expect(happened).toHaveLength(5);
});
