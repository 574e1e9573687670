import path from 'node:path';
import * as z from 'zod';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { CodedError } from '#shared/errors.ts';
import type { ObjectIdentity } from './delete-targets.ts';

const queryBatchSize = 64;
const entrySchema = z.strictObject({ originalPath: z.string(), recyclePath: z.string() });
const restoredSchema = z.strictObject({ status: z.literal('restored') });

type RecycleEntry = z.infer<typeof entrySchema>;

interface Deps {
  platform: NodeJS.Platform;
  /** The program takes the operation as its argument, reads JSON and prints JSON. */
  programPath: string;
  runProgram: RunProgram;
}

/** Finds and restores items in the Windows Recycle Bin. Throws on any unexpected answer. */
export class WindowsRecycleProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  path(): string {
    if (this.#deps.platform !== 'win32') throw new CodedError('HOST_RESTORE_UNSUPPORTED');
    return this.#deps.programPath;
  }

  async list(
    candidates: readonly { originalPath: string; identity: ObjectIdentity }[],
  ): Promise<RecycleEntry[]> {
    const entries: RecycleEntry[] = [];
    for (let start = 0; start < candidates.length; start += queryBatchSize) {
      const batch = candidates
        .slice(start, start + queryBatchSize)
        .map(({ originalPath, identity }) => ({ originalPath, identity }));
      entries.push(...z.array(entrySchema).parse(await this.#call('query', batch)));
    }
    return entries;
  }

  async restore(
    entry: RecycleEntry,
    target: string,
    identity: ObjectIdentity,
    parentIdentity: ObjectIdentity,
    signal?: AbortSignal,
  ): Promise<void> {
    const request = { entry, target, identity, parentIdentity };
    restoredSchema.parse(await this.#call('restore', request, signal));
  }

  async #call(operation: string, request: unknown, signal?: AbortSignal): Promise<unknown> {
    const options = { input: JSON.stringify(request), signal };
    const result = await this.#deps.runProgram(this.path(), [operation], options);
    if (result.exitCode === 0) return JSON.parse(result.stdout);
    throw new Error(`Failed to ${operation} Recycle Bin items: ${result.stderr.trim()}`);
  }
}

/** Creates the provider over the shipped program, which runs on the application's own Node. */
export function createWindowsRecycleProvider(platform = process.platform): WindowsRecycleProvider {
  return new WindowsRecycleProvider({
    platform,
    programPath: path.join(applicationDirectory(), 'resources/windows/recycle-bin.mjs'),
    runProgram: (file, args, options) => runProgram(process.execPath, [file, ...args], options),
  });
}
