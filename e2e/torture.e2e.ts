import { expect, it } from 'vitest';
import { accidents, Torture } from '../bench/torture/torture.ts';

it('loses nothing and leaves nothing behind, whatever dies while people work', async () => {
  const happened: string[] = [];
  const say = (text: string): void => void happened.push(text);
  await new Torture({ seed: 1, accidents: [...accidents], longestWork: 800, say }).run();
  expect(happened).toHaveLength(accidents.length);
});
