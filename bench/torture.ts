import { parseArgs } from 'node:util';
import { Random } from './torture/random.ts';
import { accidents, Torture } from './torture/torture.ts';

// Kills the built application, its browser, its services and its agents' child processes at random moments under
// load. Fails when data is lost or a process is left behind. `node --import tsx bench/torture.ts [--kills 60]
// [--seed N]`

const { values } = parseArgs({ options: { kills: { type: 'string' }, seed: { type: 'string' } } });
const seed = Number(values.seed ?? Date.now() % 1_000_000);
const kills = Number(values.kills ?? 60);
console.log(`--seed ${seed} --kills ${kills}`);
const random = new Random(seed);
// The application is listed twice, so that it is killed more often than its children.
const choice = ['application', ...accidents] as const;
await new Torture({
  seed,
  accidents: Array.from({ length: kills }, () => random.pick(choice)),
  longestWork: 5000,
  say: console.log,
}).run();
console.log('Nothing was lost, and nothing stayed behind.');
process.exit();
