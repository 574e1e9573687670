import { parseArgs } from 'node:util';
import { Random } from './torture/random.ts';
import { accidents, Torture } from './torture/torture.ts';

// Kills the built application, its browser, its services and the programs of its agents at random moments
// while people work with it, and fails when they lose anything or anything stays behind.
// `node --import tsx bench/torture.ts [--kills 60] [--seed N]`

const { values } = parseArgs({ options: { kills: { type: 'string' }, seed: { type: 'string' } } });
const seed = Number(values.seed ?? Date.now() % 1_000_000);
const kills = Number(values.kills ?? 60);
console.log(`--seed ${seed} --kills ${kills}`);
const random = new Random(seed);
// The application itself more often than what belongs to it.
const choice = ['application', ...accidents] as const;
await new Torture({
  seed,
  accidents: Array.from({ length: kills }, () => random.pick(choice)),
  longestWork: 5000,
  say: console.log,
}).run();
console.log('Nothing was lost, and nothing stayed behind.');
process.exit();
