import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { parseJson } from '#shared/json.ts';
import type { SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { disarmNewRepositories, type KnownRepositories } from './protect-repositories.ts';

const paths = z.array(z.string());
const pathMap = z.array(z.tuple([z.string(), z.string()]));
const recordSchema = z.object({
  policy: z.object({
    strictReadControl: z.boolean(),
    readwritePaths: paths,
    readonlyPaths: paths,
    deniedPaths: paths,
    sensitivePaths: paths,
    homeDirectory: z.string(),
  }),
  repositories: pathMap,
  namedFiles: pathMap,
});

/** Remembers the running commands on disk, so that what they create is disarmed even after a crash of the application. */
export class CommandJournal {
  readonly #directory: string;
  readonly #running = new Set<string>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  /** Call the returned function when the command has ended and its repositories are disarmed. */
  async begin(policy: SandboxPolicy, known: KnownRepositories): Promise<() => Promise<void>> {
    const name = randomUUID();
    const file = path.join(this.#directory, name);
    const record: z.infer<typeof recordSchema> = {
      policy,
      repositories: [...known.repositories],
      namedFiles: [...known.namedFiles],
    };
    this.#running.add(name);
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    await writeFile(file, JSON.stringify(record), { mode: 0o600 });
    return async () => {
      await rm(file, { force: true });
      this.#running.delete(name);
    };
  }

  /** Disarms what the commands of an earlier run have created, if that has ended without doing so. */
  async finishEarlier(): Promise<void> {
    for (const name of await readdir(this.#directory).catch(() => [])) {
      if (this.#running.has(name)) continue;
      const file = path.join(this.#directory, name);
      const { data } = recordSchema.safeParse(parseJson(await readFile(file, 'utf8')));
      if (data) {
        const known = {
          repositories: new Map(data.repositories),
          namedFiles: new Map(data.namedFiles),
        };
        const explanations = await disarmNewRepositories(data.policy, known);
        for (const text of explanations) createCategoryLogger('Sandbox').warn(text);
      }
      await rm(file, { force: true });
    }
  }
}

let journal: CommandJournal | undefined;

export function getCommandJournal(): CommandJournal {
  journal ??= new CommandJournal(getDeviceDataPath('sandbox-commands'));
  return journal;
}
