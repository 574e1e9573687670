import { existsSync } from 'node:fs';
import path from 'node:path';
import { createPathMover } from '#main/lib/data/imports/move-paths.ts';
import { ClaimTree, openClaimTree } from '#main/lib/system/claim-files/claim-tree.ts';
import { physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import type { ClaimSourceFile } from '#main/lib/system/claim-files/source-files.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import type { IdentityClaim } from '../component.ts';
import { createPacedCheck } from '../paced-check.ts';
import { findManagedDirectory, sharedWorkspaces } from './chat-directories.ts';

/** Most folders are small, so the time goes into waiting for the disk. */
const foldersAtOnce = 8;

type Mover = ReturnType<typeof createPathMover>;

const known = new WeakMap<IdentityClaim, ClaimedFolders>();

/** Returns the folders that the identity takes over. All components of its claim use the same. */
export function claimedFolders(claim: IdentityClaim): ClaimedFolders {
  let folders = known.get(claim);
  if (!folders) known.set(claim, (folders = new ClaimedFolders(claim)));
  return folders;
}

/** The folders that the application made for tasks. In the identity's own directory they keep their names, if those are free. */
export class ClaimedFolders {
  readonly source: string;
  /** The old data also has real paths where the user's home folder is a link. */
  readonly sourceForms: readonly string[];
  readonly target: string;
  readonly #claim: IdentityClaim;
  readonly #trees = new Map<string, ClaimTree>();
  readonly #movers: Mover[];
  readonly #assertCurrent: () => void;

  constructor(claim: IdentityClaim) {
    this.#claim = claim;
    this.source = sharedWorkspaces(claim.source.roots.sdkRoot);
    this.sourceForms = [...new Set([this.source, physicalPath(this.source)])];
    this.target = claim.directory('workspace');
    this.#movers = this.sourceForms.map((source) => createPathMover(source, this.target));
    this.#assertCurrent = createPacedCheck(claim.assertCurrent);
  }

  get trees(): readonly ClaimTree[] {
    return [...this.#trees.values()];
  }

  get bytes(): number {
    return this.trees.reduce((sum, { bytes }) => sum + bytes, 0);
  }

  get digest(): string {
    return jsonDigest(Array.from(this.#trees, ([name, { digest }]) => [name, digest]));
  }

  /** Reads the folders, which are given by their names. Missing ones are left out. */
  async open(names: Iterable<string>): Promise<void> {
    const { source, signal } = this.#claim;
    const assertCurrent = this.#assertCurrent;
    const places = Array.from(new Set(names), (name) => ({ name, ...this.#place(name) }));
    const linkPolicy = {
      sourceSdkRoot: source.roots.sdkRoot,
      sourceUserData: source.roots.userData,
      referenceRoots: places,
    };
    const trees = await mapWithConcurrency(places, foldersAtOnce, ({ name: _name, ...place }) =>
      openClaimTree({ ...place, assertCurrent, signal, linkPolicy }),
    );
    for (const [index, tree] of trees.entries())
      if (tree) this.#trees.set(places[index]!.name, tree);
  }

  /** Returns whether the path lies in one of the folders. */
  has(file: string): boolean {
    const name = findManagedDirectory(this.#claim.source.roots.sdkRoot, file);
    return name !== undefined && this.#trees.has(name);
  }

  /** Leads the paths in a value from the shared workspaces to those of the identity. */
  move<Value>(value: Value): Value {
    return this.#movers.reduce((moved, move) => move(moved), value);
  }

  /** Copies a file from elsewhere into the folder of a chat, which is created if there is none. Returns its new path. */
  add(chatId: string, file: ClaimSourceFile, relativePath: string): string {
    let tree = this.#trees.get(chatId);
    if (!tree) {
      const assertCurrent = this.#assertCurrent;
      const { signal } = this.#claim;
      tree = new ClaimTree({ ...this.#place(chatId), assertCurrent, signal });
      this.#trees.set(chatId, tree);
    }
    return tree.add(file, relativePath);
  }

  /** Decides where a folder goes. The identity may have another one of that name. */
  #place(name: string): { source: string; target: string } {
    const wanted = path.join(this.target, name);
    let target = wanted;
    for (let attempt = 2; existsSync(target); attempt += 1) target = `${wanted}-${attempt}`;
    if (target !== wanted) this.#movers.push(createPathMover(wanted, target));
    return { source: path.join(this.source, name), target };
  }

  async copy(): Promise<void> {
    await mapWithConcurrency(this.trees, foldersAtOnce, (tree) =>
      tree.copy(this.#claim.stage(tree.target)),
    );
  }

  async verify(): Promise<string> {
    const found = await mapWithConcurrency(
      [...this.#trees],
      foldersAtOnce,
      async ([name, tree]) => [name, await tree.verify()],
    );
    return jsonDigest(found);
  }
}
