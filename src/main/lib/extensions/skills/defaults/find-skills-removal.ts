import { mkdir, readFile, stat } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode } from '#shared/errors.ts';
import { digestSkillDirectory } from './tree-digest.ts';

export type FindSkillsMode = 'keep' | 'remove';

/** "kept" means that the removal was called off before anything was moved. */
type RemovalOutcome = 'removed' | 'kept';

const digest = z.string().regex(/^[0-9a-f]{64}$/);
/** Identifies a directory on disk by its device and inode. */
const directoryId = z.string().regex(/^\d+:\d+$/);
const backupName = z.string().regex(/^find-skills-[0-9a-f-]{36}$/);

const stateSchema = z.object({
  migrationCompleted: z.boolean(),
  managedDigest: digest.optional(),
  managedDirectoryId: directoryId.optional(),
  backupName: backupName.optional(),
  pendingRemoval: z.object({ backupName, digest, directoryId }).optional(),
});

type State = z.infer<typeof stateSchema>;

interface Deps {
  stateFile: string;
  /** The installed copy of "find-skills". */
  managedDirectory: string;
  backupRoot: string;
}

/**
 * Takes the builtin skill "find-skills" away for organisations that do not want it, and gives it back afterwards.
 * A copy that the user has changed is never touched. A removal that a crash has cut off is finished later.
 */
export class FindSkillsRemoval {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the stored state is damaged. */
  async readState(): Promise<State> {
    let text: string;
    try {
      text = await readFile(this.#deps.stateFile, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return { migrationCompleted: false };
      throw error;
    }
    const { success, data } = stateSchema.safeParse(JSON.parse(text));
    if (!success) throw new Error('Invalid builtin find-skills provisioning state');
    return data;
  }

  async saveState(state: State): Promise<void> {
    const { stateFile } = this.#deps;
    await mkdir(path.dirname(stateFile), { recursive: true });
    const temporaryPrefix = `${path.basename(stateFile)}.`;
    await writeFileAtomic(stateFile, JSON.stringify(state, null, 2), { temporaryPrefix });
  }

  /** Brings the installed copy in line with the mode. */
  async apply(mode: FindSkillsMode): Promise<void> {
    let state = await this.readState();
    if (state.pendingRemoval) {
      state = await this.finishRemoval(state, mode === 'remove' ? 'removed' : 'kept');
    }
    if (mode === 'keep') await this.#restore(state);
    else if (!state.migrationCompleted) await this.#remove(state);
  }

  /** Remembers the installed copy while it has the digest of the shipped skill. Only such a copy is ever removed. */
  async noteInstalled(shippedDigest: string | undefined): Promise<void> {
    const copy = await this.#inspect();
    const state = await this.readState();
    if (!copy || copy.digest !== shippedDigest || state.pendingRemoval) return;
    const isKnown =
      state.managedDigest === copy.digest && state.managedDirectoryId === copy.directoryId;
    if (isKnown && !state.migrationCompleted) return;
    await this.saveState({
      migrationCompleted: false,
      managedDigest: copy.digest,
      managedDirectoryId: copy.directoryId,
    });
  }

  /** Moves the copy to the backups if it is still the recorded one, and stores how the removal ended. */
  async finishRemoval(state: State, outcome: RemovalOutcome): Promise<State> {
    const { pendingRemoval: pending, ...settled } = state;
    if (!pending) return state;
    const { managedDirectory, backupRoot } = this.#deps;
    const backup = path.join(backupRoot, pending.backupName);
    const copy = await this.#inspect();
    const isRecorded = copy?.digest === pending.digest && copy.directoryId === pending.directoryId;
    if (outcome === 'removed' && isRecorded && !(await pathExists(backup))) {
      await mkdir(backupRoot, { recursive: true });
      await renameWithRetry(managedDirectory, backup);
    }
    const isBackedUp = await pathExists(backup);
    const next: State =
      isBackedUp || !isRecorded
        ? {
            migrationCompleted: true,
            backupName: isBackedUp ? pending.backupName : settled.backupName,
          }
        : settled;
    await this.saveState(next);
    return next;
  }

  async #remove(state: State): Promise<void> {
    const { managedDigest, managedDirectoryId } = state;
    if (!managedDigest || !managedDirectoryId) return;
    const pending: State = {
      ...state,
      pendingRemoval: {
        backupName: `find-skills-${randomUUID()}`,
        digest: managedDigest,
        directoryId: managedDirectoryId,
      },
    };
    await this.saveState(pending);
    await this.finishRemoval(pending, 'removed');
  }

  /** Puts the backup in its place, unless the user has a skill of that name by now. */
  async #restore({ backupName: name, ...state }: State): Promise<void> {
    if (!name) return;
    const { managedDirectory, backupRoot } = this.#deps;
    const backup = path.join(backupRoot, name);
    if ((await pathExists(backup)) && !(await pathExists(managedDirectory))) {
      await renameWithRetry(backup, managedDirectory);
    }
    await this.saveState({ ...state, migrationCompleted: false });
  }

  async #inspect(): Promise<{ digest: string; directoryId: string } | undefined> {
    const { managedDirectory } = this.#deps;
    const hash = await digestSkillDirectory(managedDirectory);
    if (!hash) return undefined;
    const { dev, ino } = await stat(managedDirectory, { bigint: true });
    return { digest: hash, directoryId: `${dev}:${ino}` };
  }
}
