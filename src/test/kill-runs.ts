import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { lifeVariable } from './limited-life.ts';

interface Options {
  /** A program whose work is in `workWithLimitedLife`. */
  program: string;
  /** How many runs are killed in all. */
  kills: number;
  /** How many places are worked on at the same time. */
  atOnce: number;
  /** Prepares a new place, and returns the program's arguments for it. */
  createPlace: () => readonly string[];
}

/** Kills a program at random moments, and starts it again in the same place until it has finished there. */
export async function killRuns({
  program,
  atOnce,
  createPlace,
  ...limits
}: Options): Promise<void> {
  const run = (place: readonly string[], lifeMs?: number) => runOnce([program, ...place], lifeMs);
  let wholeMs = (await run(createPlace()))!;
  let kills = 0;
  const work = async (): Promise<void> => {
    while (kills < limits.kills) {
      const place = createPlace();
      let tookMs = await run(place, Math.random() * wholeMs);
      // The computer may have been busier before, and later kills would come too late.
      if (tookMs !== undefined) wholeMs = Math.min(wholeMs, tookMs);
      while (tookMs === undefined) {
        kills += 1;
        tookMs = await run(place, kills < limits.kills ? Math.random() * wholeMs : undefined);
      }
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
}

/** Returns how long the work took, or undefined if the program was killed before it had finished. */
async function runOnce(args: readonly string[], lifeMs?: number): Promise<number | undefined> {
  const child = spawn(process.execPath, args, {
    env: { ...process.env, [lifeVariable]: lifeMs?.toString() },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.on('data', (text: Buffer) => (output += text.toString()));
  const [code, signal] = (await once(child, 'close')) as [number | null, string | null];
  if (signal === 'SIGKILL') return undefined;
  if (code !== 0) throw new Error(`The program has failed with code ${code}`);
  return Number(output);
}
