import { spawnSync } from 'node:child_process';
import { parseArgs } from 'node:util';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { Random } from './torture/random.ts';
import { accidents, allWork, Torture } from './torture/torture.ts';

// People work with the built application, alone and through its schedules, connectors and chat apps, while its
// processes are killed, the network is cut and the disk is full. Fails when anything is lost, doubled or left behind.
// `node --import tsx bench/torture.ts [--kills 60] [--seed N] [--devices 4] [--minutes 55] [--work phone,import]`

const { values } = parseArgs({
  options: {
    kills: { type: 'string' },
    seed: { type: 'string' },
    devices: { type: 'string' },
    // Ends the accidents early. The closing checks follow.
    minutes: { type: 'string' },
    // What people do beside their conversations. Without it, they do everything.
    work: { type: 'string' },
  },
});

// A small disk can be mounted in a mount namespace of our own, which vanishes with this process.
if (!process.env.TORTURE_NAMESPACE) {
  const asRoot = process.getuid?.() === 0 ? [] : ['--map-root-user'];
  const isAvailable = spawnSync('unshare', ['--mount', ...asRoot, 'true']).status === 0;
  if (isAvailable) {
    const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
    const env = { ...process.env, TORTURE_NAMESPACE: '1' };
    const options = { stdio: 'inherit', env } as const;
    process.exit(spawnSync('unshare', ['--mount', ...asRoot, ...program], options).status ?? 1);
  }
  console.log('The disk is never full, because this needs "unshare" and the right to use it.');
}

const seed = Number(values.seed ?? Date.now() % 1_000_000);
const kills = Number(values.kills ?? 60);
const devices = Number(values.devices ?? 1);
const work = values.work ? z.array(z.enum(allWork)).parse(values.work.split(',')) : allWork;
console.log(`--seed ${seed} --kills ${kills} --devices ${devices}`);
// The application is listed twice, so that it is killed more often than its children.
const choice = [
  'application',
  ...accidents,
  ...(process.env.TORTURE_NAMESPACE ? (['disk'] as const) : []),
  ...(work.includes('updates') ? (['updater'] as const) : []),
] as const;
const results = await Promise.allSettled(
  Array.from({ length: devices }, (_, device) => {
    const random = new Random(seed + device);
    return new Torture({
      seed: seed + device,
      accidents: Array.from({ length: Math.ceil(kills / devices) }, () => random.pick(choice)),
      work,
      longestWork: 5000,
      endsAt:
        values.minutes === undefined ? Infinity : Date.now() + Number(values.minutes) * 60_000,
      say: (text) => console.log(devices > 1 ? `${seed + device}: ${text}` : text),
    }).run();
  }),
);
const failures = results.filter((result) => result.status === 'rejected');
for (const result of results) if (result.status === 'fulfilled') console.log(result.value);
for (const { reason } of failures) console.log(`\n${errorMessage(reason)}`);
console.log(
  failures.length > 0
    ? `\nThe run has failed on ${failures.length} of ${devices} devices.`
    : 'Nothing was lost, and nothing stayed behind.',
);
process.exit(failures.length > 0 ? 1 : 0);
