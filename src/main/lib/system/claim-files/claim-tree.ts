import path from 'node:path';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorCode } from '#shared/errors.ts';
import { BatchScheduler, runDurableBatches } from '../batch-processing/durable-batches.ts';
import { sha256OfFile } from '../digest.ts';
import { jsonDigest } from '../json-digest.ts';
import {
  assertClaimLinkSourceUnchanged,
  type ClaimLinkPolicy,
  verifyClaimLinkTarget,
  writeClaimLink,
} from './claim-links.ts';
import { assertClaimDirectoryTarget } from './claim-target.ts';
import { copyClaimFile, createCopyDirectory } from './copy-steps.ts';
import { IdentityClaimError } from './identity-claim-error.ts';
import { syncClaimDirectory } from './publish-file.ts';
import { readClaimPhysicalStat } from './regular-file.ts';
import { allocateClaimRelativePath } from './relative-paths.ts';
import {
  type ClaimedFile,
  type ClaimSourceFile,
  createSourceFileIndex,
  isExecutable,
  listClaimSourceFiles,
  scanClaimSource,
} from './source-files.ts';
import type { AssertCurrent } from './source-root.ts';

const readersAtOnce = 8;

export interface ClaimTreeOptions {
  /** A directory of the old data. It may be missing. */
  source: string;
  /** Where the copy will be in the end. */
  target: string;
  assertCurrent: AssertCurrent;
  signal: AbortSignal;
  /** Without one, a link in the tree is an error. */
  linkPolicy?: ClaimLinkPolicy;
  /** Selects what is copied, by the paths below the source. */
  includes?: (name: string) => boolean;
  /** Decides about entries that another program removes before they are copied. */
  mayVanish?: (file: string, error: unknown) => boolean;
}

/** Opens a directory for `ClaimTree`. Returns null if it does not exist. */
export async function openClaimTree(options: ClaimTreeOptions): Promise<ClaimTree | null> {
  const { source, target, assertCurrent, linkPolicy, includes = () => true, mayVanish } = options;
  try {
    await readClaimPhysicalStat(source, assertCurrent);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
  await assertClaimDirectoryTarget(source, assertCurrent);
  const found: ClaimSourceFile[] = [];
  for await (const file of scanClaimSource(source, assertCurrent, mayVanish)) {
    if (includes(path.relative(source, file.path))) found.push(file);
  }
  const files = await listClaimSourceFiles({
    sourceFiles: createSourceFileIndex(found, [source]),
    sourceRoot: source,
    targetRoot: target,
    assertCurrent,
    includeDirectories: true,
    linkPolicy,
  });
  return new ClaimTree(options, files);
}

/** A directory of the old data that a claim copies, and proves to be complete. */
export class ClaimTree {
  readonly target: string;
  readonly #options: ClaimTreeOptions;
  readonly #files: ClaimedFile[];
  /** The digests of the copied contents, by name. */
  readonly #contents = new Map<string, string>();
  /** The names of the entries that were removed before they could be copied. */
  readonly #vanished = new Set<string>();
  #directory: string | undefined;

  constructor(options: ClaimTreeOptions, files: readonly ClaimedFile[] = []) {
    this.#options = options;
    this.#files = [...files];
    this.target = options.target;
  }

  get bytes(): number {
    return this.#files.reduce((sum, { type, size }) => sum + (type === 'file' ? size : 0), 0);
  }

  /** Covers names, types and sizes. The contents are compared while they are copied. */
  get digest(): string {
    return jsonDigest(this.#files.map((file) => describe(file)));
  }

  /** Adds a file from elsewhere, and returns where it will be. It gets another name if that one is taken. */
  add(file: ClaimSourceFile, relativePath: string): string {
    const isDirectory = ({ type }: ClaimedFile): boolean => type === 'directory';
    const toRelative = ({ name }: ClaimedFile): string => name.split(path.sep).join('/');
    const occupied = {
      files: new Set(this.#files.filter((known) => !isDirectory(known)).map(toRelative)),
      parents: new Set(this.#files.filter(isDirectory).map(toRelative)),
    };
    const placed = allocateClaimRelativePath({ relativePath }, occupied);
    const name = path.normalize(placed.relativePath);
    this.#files.push({ ...file, name });
    return path.join(this.target, name);
  }

  /** Copies everything to a new directory. Throws `CLAIM_SOURCE_CHANGED` if a file is not what it was. */
  async copy(directory: string): Promise<void> {
    const { assertCurrent, signal } = this.#options;
    this.#directory = directory;
    const scheduler = new BatchScheduler();
    await assertClaimDirectoryTarget(directory, assertCurrent, scheduler);
    await createCopyDirectory({ target: directory }, signal);
    const folders = this.#files.map(({ type, name }) =>
      type === 'directory' ? name : path.dirname(name),
    );
    for (const folder of new Set(folders)) {
      assertCurrent();
      await createCopyDirectory({ target: path.join(directory, folder), deferSync: true }, signal);
    }
    await runDurableBatches({
      scheduler,
      items: this.#files.filter(({ type }) => type !== 'directory'),
      operation: (file) =>
        this.#copyFile(file, path.join(directory, file.name)).catch((error: unknown) => {
          if (!this.#options.mayVanish?.(file.path, error)) throw error;
          this.#vanished.add(file.name);
        }),
      durability: { assertExclusive: assertCurrent, syncDirectory: syncClaimDirectory },
      assertCurrent,
      targetRoot: directory,
      target: ({ name }) => path.join(directory, name),
      isFile: ({ type }) => type === 'file',
    });
  }

  /** Reads the copy again, and returns the digest of what is there and of what had to be left out. */
  async verify(): Promise<string> {
    const found = await mapWithConcurrency(this.#files, readersAtOnce, (file) =>
      this.#readCopy(file, path.join(this.#directory!, file.name)),
    );
    return jsonDigest(found.map(describe));
  }

  async #copyFile(file: ClaimedFile, target: string): Promise<void> {
    const { signal } = this.#options;
    if (file.link) return writeClaimLink(file.link, target, signal);
    const mode = file.executable ? 0o700 : 0o600;
    const entry = { source: file.path, target, mode, expected: file };
    this.#contents.set(file.name, await copyClaimFile(entry, signal));
  }

  /** Throws `CLAIM_TARGET_CHANGED` if the copy has another content than the source had. */
  async #readCopy(file: ClaimedFile, target: string): Promise<ClaimedFile> {
    const { assertCurrent } = this.#options;
    if (this.#vanished.has(file.name)) return file;
    if (file.link) {
      assertClaimLinkSourceUnchanged(file.link);
      const kind = file.link.relocated === undefined ? 'preserved' : 'file-link';
      const digest = await verifyClaimLinkTarget(target, kind, assertCurrent);
      return { ...file, link: { ...file.link, digest } };
    }
    const found = await readClaimPhysicalStat(target, assertCurrent);
    const type = found.isDirectory() ? 'directory' : found.isFile() ? 'file' : 'link';
    if (type === 'file' && (await sha256OfFile(target)) !== this.#contents.get(file.name)) {
      throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
    }
    return { ...file, type, size: found.size, executable: isExecutable(type, found.mode) };
  }
}

function describe({ name, type, size, executable, link }: ClaimedFile): unknown {
  if (link) return [name, link.digest];
  return type === 'directory' ? [name] : [name, size, executable];
}
