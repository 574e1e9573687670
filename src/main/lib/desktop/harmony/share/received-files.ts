import { copyFile, lstat, mkdir, realpath, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { delay } from '#shared/async/abort.ts';
import type { HarmonySharedFile } from '#shared/desktop-api/harmony-share.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { trimTextEnd } from '#shared/trim-text.ts';
import { isPlainFileName, removeOwnedDirectory } from './owned-directories.ts';

export const RECEIVE_STABILITY_INTERVAL_MS = 500;
/** Files count as complete once this many samples in a row have shown no change. */
export const RECEIVE_STABILITY_SAMPLE_COUNT = 3;
export const RECEIVE_STABILITY_IDLE_TIMEOUT_MS = 60_000;
const maxNameLength = 200;

interface Deps {
  /** Where the system puts received files. */
  inboxDirectory: string;
  /** Where the files are copied for pages. */
  stageRoot: string;
  wait?: (milliseconds: number) => Promise<void>;
  log: Pick<CategoryLogger, 'warn'>;
}

type Sample = { path: string; size: number; mtimeMs: number } | null;
type Outcome = { ok: true } | { ok: false; reason: string };
type StagedFiles =
  | { ok: true; files: HarmonySharedFile[]; stagedDirectory: string }
  | { ok: false };

/** Waits for the files of a transfer to arrive and copies them to where pages may read them. */
export class ReceivedFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Waits as long as the files keep changing, and gives up if nothing changes but a file is still missing. */
  async waitForReceivedFilesToStabilize(
    transferId: string,
    files: readonly HarmonySharedFile[],
  ): Promise<Outcome> {
    const { wait = delay } = this.#deps;
    let previous: Sample[] | undefined;
    let stableCount = 0;
    let idleMs = 0;
    for (;;) {
      if (previous) await wait(RECEIVE_STABILITY_INTERVAL_MS);
      const samples: Sample[] = [];
      for (const file of files) {
        const sampled = await this.#sample(transferId, file);
        if (!sampled.ok) return sampled;
        samples.push(sampled.sample);
      }
      const hasChanged = !previous || JSON.stringify(samples) !== JSON.stringify(previous);
      stableCount = !hasChanged && samples.every((sample) => sample !== null) ? stableCount + 1 : 0;
      if (stableCount >= RECEIVE_STABILITY_SAMPLE_COUNT) return { ok: true };
      idleMs = hasChanged ? 0 : idleMs + RECEIVE_STABILITY_INTERVAL_MS;
      if (idleMs >= RECEIVE_STABILITY_IDLE_TIMEOUT_MS) {
        return { ok: false, reason: 'receive-stability-timeout' };
      }
      previous = samples;
    }
  }

  /** Moves all files, or none, to a directory of their own. */
  async stageReceivedFiles(
    transferId: string,
    files: readonly HarmonySharedFile[],
  ): Promise<StagedFiles> {
    const { stageRoot, log } = this.#deps;
    if (!isPlainFileName(transferId)) return { ok: false };
    const stagedDirectory = path.join(stageRoot, transferId);
    try {
      await mkdir(stagedDirectory, { recursive: true, mode: 0o700 });
      const names = new Set<string>();
      const staged: HarmonySharedFile[] = [];
      for (const file of files) {
        const target = path.join(stagedDirectory, chooseName(file, names));
        await moveOrCopy(file.path, target);
        const stats = await lstat(target);
        if (!stats.isFile() || stats.size !== file.size) throw new Error('staged-file-changed');
        staged.push({ ...file, path: await realpath(target) });
      }
      return { ok: true, files: staged, stagedDirectory };
    } catch (error) {
      const data = { transferId, error: errorMessage(error) };
      log.warn('Failed to stage received Harmony Share files', data);
      await removeOwnedDirectory(stagedDirectory, stageRoot, log);
      return { ok: false };
    }
  }

  /** The system announces where it writes, but a sender must not make us read other files. */
  async #sample(
    transferId: string,
    file: HarmonySharedFile,
  ): Promise<{ ok: true; sample: Sample } | { ok: false; reason: string }> {
    try {
      const real = await realpath(file.path);
      const inbox = await realpath(this.#deps.inboxDirectory);
      if (!isPathInside(path.join(inbox, transferId), real)) {
        return { ok: false, reason: 'received-file-outside-inbox' };
      }
      const stats = await lstat(real);
      if (!stats.isFile()) return { ok: false, reason: 'received-file-invalid' };
      const { size, mtimeMs } = stats;
      return { ok: true, sample: { path: file.path, size, mtimeMs } };
    } catch {
      // The system may still be writing the file.
      return { ok: true, sample: null };
    }
  }
}

/** Returns a name that is safe on every system and not yet taken: "a.txt", "a(1).txt" and so on. */
function chooseName(file: HarmonySharedFile, taken: Set<string>): string {
  const given = path.posix.basename((file.name || file.path).replaceAll('\\', '/'));
  // eslint-disable-next-line no-control-regex -- control characters are what has to go
  const safe = trimTextEnd(given.replaceAll(/[\u0000-\u001F<>:"|?*]/g, '_'), /[. ]/);
  const { name, ext } = path.parse(safe || 'file');
  const base = name.slice(0, maxNameLength);
  let candidate = `${base}${ext}`;
  for (let number = 1; taken.has(candidate.toLowerCase()); number += 1) {
    candidate = `${base}(${number})${ext}`;
  }
  taken.add(candidate.toLowerCase());
  return candidate;
}

async function moveOrCopy(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await copyFile(from, to);
    await rm(from, { force: true });
  }
}
