import { expect, it } from 'vitest';
import { requireTestProgram } from '#test/programs.ts';
import { Random } from '../bench/torture/random.ts';
import { allWork, Torture } from '../bench/torture/torture.ts';

/** All kinds of work would take minutes. A second computer needs another application, and updates need packages. */
const quickWork = allWork.filter((kind) => kind !== 'second-computer' && kind !== 'updates');

it('loses nothing and leaves nothing behind, whatever dies while people work', async (context) => {
  // One of the people works with this engine.
  requireTestProgram('opencode-linux-x64/bin/opencode', context);
  const happened: string[] = [];
  await new Torture({
    seed: 1,
    work: [new Random(Date.now()).pick(quickWork)],
    accidents: ['start', 'browser', 'services', 'network', 'engine', 'child', 'quit'],
    longestWork: 800,
    say: (text) => void happened.push(text),
  }).run();
  expect(happened).toHaveLength(7);
});
