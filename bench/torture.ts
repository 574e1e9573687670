import { parseArgs } from 'node:util';
import { Torture } from './torture/torture.ts';

// Kills the application, its browser, its services and its agents' programs at random moments, while people
// work with it, and checks that they lose nothing. `node --import tsx bench/torture.ts` after a build.

const { values } = parseArgs({ options: { kills: { type: 'string' }, seed: { type: 'string' } } });
const seed = Number(values.seed ?? Date.now() % 1_000_000);
const kills = Number(values.kills ?? 60);
const command = `--seed ${seed} --kills ${kills}`;
console.log(command);
await new Torture({ seed, kills, say: console.log }).run();
console.log('Nothing was lost, and nothing stayed behind.');
