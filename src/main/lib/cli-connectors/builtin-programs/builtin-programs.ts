import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import * as z from 'zod';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  deployBundledFile,
  resolveResourceFile,
  verifyBundledFile,
} from '../road/bundled-runtime.ts';
import { normalizeBuiltinBinArch, verifyBundledArtifact } from './verify-program.ts';

const BUILTIN_BINS_MANIFEST_NAME = 'manifest.json';
const BUILTIN_BINS_MANIFEST_SCHEMA = 1;

const manifestSchema = z.object({
  schemaVersion: z.literal(BUILTIN_BINS_MANIFEST_SCHEMA),
  /** The programs by command. */
  bins: z.record(
    z.string(),
    z.object({
      version: z.string().min(1),
      sourceCommit: z.string().optional(),
      /** The files by system and processor, such as "linux-amd64". */
      files: z.record(
        z.string(),
        z.object({
          path: z.string(),
          /** The digest of the file as it ships. */
          sha256: z.string().regex(/^[\da-f]{64}$/),
          isSigned: z.boolean().default(false),
        }),
      ),
    }),
  ),
});

interface Deps {
  /** Holds the manifest and the programs that ship with the application. */
  resources: string;
  /** Programs are run from here, never from the resources. */
  directory: string;
  platform?: NodeJS.Platform;
  log: CategoryLogger;
}

/** The command-line programs that ship with the application. */
export class BuiltinPrograms {
  readonly #deps: Deps;
  readonly #released = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the path of a program that has been checked since the start. */
  find(command: string): string | undefined {
    return this.#released.get(command);
  }

  list(): string[] {
    return Array.from(this.#released.keys());
  }

  /** Checks the programs and puts them in place. One that fails is not offered, and the one before it stays. */
  async initialize(): Promise<void> {
    const { resources, directory, platform = process.platform, log } = this.#deps;
    const manifest = await this.#readManifest();
    for (const [command, { version, sourceCommit, files }] of Object.entries(
      manifest?.bins ?? {},
    )) {
      const file = files[`${platform}-${normalizeBuiltinBinArch()}`];
      if (!file) continue;
      const destination = path.join(directory, path.basename(file.path));
      /** Identifies the program in place after an update has brought another digest. */
      const digestFile = path.join(directory, `${command}.sha256`);
      try {
        const source = await resolveResourceFile(resources, file.path);
        if (!(await verifyBundledFile(destination, file.sha256))) {
          // The check starts the program, so its digest comes first.
          if (!(await verifyBundledFile(source, file.sha256))) throw new Error('SHA-256 mismatch');
          const expected = { version, sourceCommit, requirePlatformSignature: file.isSigned };
          await verifyBundledArtifact({ filePath: source, platform, ...expected });
          await mkdir(directory, { recursive: true });
          await deployBundledFile(source, destination, file.sha256);
          await writeFileAtomic(digestFile, file.sha256);
        }
        this.#released.set(command, destination);
      } catch (error) {
        log.warn('Failed to release a built-in program', { command, error: errorMessage(error) });
        const previous = await readFile(digestFile, 'utf8').catch(() => undefined);
        if (previous !== undefined && (await verifyBundledFile(destination, previous))) {
          this.#released.set(command, destination);
        }
      }
    }
  }

  /** Returns undefined if no programs ship with this build. */
  async #readManifest(): Promise<z.output<typeof manifestSchema> | undefined> {
    const file = path.join(this.#deps.resources, BUILTIN_BINS_MANIFEST_NAME);
    try {
      return manifestSchema.parse(parseJson(await readFile(file, 'utf8')));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        this.#deps.log.warn('Failed to read the list of built-in programs', { file });
      }
      return undefined;
    }
  }
}
