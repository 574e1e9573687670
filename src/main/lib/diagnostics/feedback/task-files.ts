import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { mkdir, open, readdir, realpath, rm, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import {
  feedbackArchiveName,
  feedbackImageNamePattern,
} from '#shared/diagnostics/feedback-wire.ts';
import { errorCode } from '#shared/errors.ts';
import {
  type ArchiveFacts,
  type AssertActive,
  assertFeedbackArchiveDestinationSync,
  assertPlainDirectories,
  copyFile,
  ensurePrivateFeedbackDirectory,
  examine,
  openRegularFile,
  piecesOf,
} from './attachment-files.ts';
import { bindingPattern, FeedbackAttachmentError } from './types.ts';

const ownerFileName = '.remote-log-owner';
/** The archives of earlier releases in the temporary directory. */
const legacyArchivePattern =
  /^(?:devizovev|dovriwork)-diagnostic-\d{4}-\d{2}-\d{2}T\d{2}-\d{2}-\d{2}\.zip$/;

/** A copy of a stored archive, or why there is none. */
export type ArchiveSnapshot =
  | { included: true; zipPath: string; size: number }
  | { included: false; reason: string };

interface CopiedFiles {
  zipPath: string;
  imagePaths: string[];
  /** What the archive's copy must be from now on. */
  facts: ArchiveFacts;
}

/**
 * The files of submitted feedback, in one private directory for each. Links are never followed, and files with other
 * names are neither read nor deleted.
 */
export class FeedbackSubmissionFiles {
  readonly #root: string;
  readonly #tasks: string;
  readonly #temporaryDirectory: string | undefined;
  /** How many uploads and copies use the files of a feedback. */
  readonly #leases = new Map<string, number>();
  readonly #pendingDeletions = new Set<string>();

  constructor(userData: string, temporaryDirectory?: string) {
    this.#root = path.join(userData, 'feedback-submissions');
    this.#tasks = path.join(this.#root, 'tasks');
    this.#temporaryDirectory = temporaryDirectory;
  }

  directory(requestId: string): string {
    if (!feedbackIdSchema.safeParse(requestId).success) {
      throw new FeedbackAttachmentError('Invalid feedback id');
    }
    return path.join(this.#tasks, requestId);
  }

  /**
   * Creates the directory of a new feedback. With a binding, the directory that an interrupted attempt of the same
   * submission has left is used again.
   */
  async ensureTask(
    requestId: string,
    assertActive: AssertActive = () => {},
    binding?: string,
  ): Promise<string> {
    const directory = this.directory(requestId);
    if (binding !== undefined && !bindingPattern.test(binding)) {
      throw new FeedbackAttachmentError('Invalid feedback binding');
    }
    for (const parent of [this.#root, this.#tasks]) {
      await ensurePrivateFeedbackDirectory(parent);
      assertActive();
    }
    try {
      await mkdir(directory, { mode: 0o700 });
    } catch (error) {
      if (errorCode(error) !== 'EEXIST' || binding === undefined) throw error;
      await this.recoverUncommittedTask(directory, binding, assertActive);
      assertActive();
      return directory;
    }
    if (binding === undefined) return directory;
    try {
      await writeOwner(directory, binding, assertActive);
    } catch (error) {
      await this.cleanup(requestId);
      throw error;
    }
    return directory;
  }

  /**
   * Empties the directory that an attempt has left before its feedback was recorded. Throws if it belongs to another
   * submission.
   */
  async recoverUncommittedTask(
    directory: string,
    binding: string,
    assertActive: AssertActive,
  ): Promise<void> {
    await assertPlainDirectories([this.#root, this.#tasks, directory]);
    const names = await readdir(directory);
    const ownerFile = path.join(directory, ownerFileName);
    const owner = names.includes(ownerFileName) ? await readOwner(ownerFile) : '';
    assertActive();
    // The owner is written first, so the directory holds nothing else if that was interrupted.
    const isInterrupted =
      names.every((name) => name === ownerFileName) && binding.startsWith(owner);
    if (owner !== binding && !isInterrupted) {
      throw new FeedbackAttachmentError('The directory belongs to another feedback');
    }
    for (const name of names.filter(isTaskFile)) {
      if (name !== ownerFileName || isInterrupted) await unlink(path.join(directory, name));
      assertActive();
    }
    if (isInterrupted) await writeOwner(directory, binding, assertActive);
  }

  /** Copies the archive and the screenshots into the directory. Returns once the archive's copy is verified. */
  async copy(
    directory: string,
    zipPath: string,
    imagePaths: readonly string[],
    assertActive: AssertActive = () => {},
  ): Promise<CopiedFiles> {
    const archive = path.join(directory, feedbackArchiveName);
    const facts = await copyFile(zipPath, archive, assertActive);
    const images: string[] = [];
    for (const [index, source] of imagePaths.entries()) {
      const name = `image-${index}${path.extname(source).toLowerCase()}`;
      if (!feedbackImageNamePattern.test(name)) {
        throw new FeedbackAttachmentError('Unsupported screenshot');
      }
      const target = path.join(directory, name);
      await copyFile(source, target, assertActive);
      images.push(target);
    }
    await syncDirectory(directory);
    await this.verifyArchive(archive, facts);
    assertActive();
    return { zipPath: archive, imagePaths: images, facts };
  }

  /** Throws unless the paths are the files of this feedback. */
  async validate(requestId: string, zipPath: string, imagePaths: readonly string[]): Promise<void> {
    const directory = this.directory(requestId);
    await assertPlainDirectories([this.#root, this.#tasks, directory]);
    if (zipPath !== path.join(directory, feedbackArchiveName)) {
      throw new FeedbackAttachmentError('Invalid feedback archive path');
    }
    for (const file of [zipPath, ...imagePaths]) {
      const isKnown = file === zipPath || feedbackImageNamePattern.test(path.basename(file));
      if (!isKnown || file !== path.join(directory, path.basename(file))) {
        throw new FeedbackAttachmentError('Invalid feedback attachment path');
      }
      await this.validateFile(file);
    }
  }

  /** Throws unless the path is a regular file with content. */
  async validateFile(file: string): Promise<Stats> {
    const stat = await examine(file);
    if (stat?.isFile() && stat.size > 0) return stat;
    throw new FeedbackAttachmentError('Feedback attachment is missing');
  }

  /** Throws unless the file is the archive that was saved. */
  async verifyArchive(zipPath: string, { file_size, file_sha256 }: ArchiveFacts): Promise<void> {
    if (!Number.isSafeInteger(file_size) || file_size <= 0 || !/^[\da-f]{64}$/i.test(file_sha256)) {
      throw new FeedbackAttachmentError('Invalid feedback archive facts');
    }
    const stat = await examine(zipPath);
    if (!stat?.isFile() || stat.size !== file_size) {
      throw new FeedbackAttachmentError('Feedback archive has changed');
    }
    const handle = await openRegularFile(zipPath, stat);
    try {
      const hash = createHash('sha256');
      for await (const piece of piecesOf(handle)) hash.update(piece);
      if (hash.digest('hex') === file_sha256.toLowerCase()) return;
    } finally {
      await handle.close();
    }
    throw new FeedbackAttachmentError('Feedback archive has changed');
  }

  /**
   * Copies the archive that an earlier release has left in the temporary directory. Returns undefined if the path is
   * none, and throws if the archive has changed.
   */
  async migrateLegacy(
    requestId: string,
    legacyZipPath: string,
    initiate: ArchiveFacts,
  ): Promise<string | undefined> {
    if (!(await this.#isLegacyArchive(legacyZipPath))) return undefined;
    const directory = this.directory(requestId);
    const zipPath = path.join(directory, feedbackArchiveName);
    if (await examine(directory)) {
      await this.validate(requestId, zipPath, []);
      if ((await readdir(directory)).length !== 1) {
        throw new FeedbackAttachmentError('The directory belongs to another feedback');
      }
      await this.verifyArchive(zipPath, initiate);
      return zipPath;
    }
    try {
      await this.validateFile(legacyZipPath);
    } catch {
      return undefined;
    }
    await this.verifyArchive(legacyZipPath, initiate);
    await this.ensureTask(requestId);
    try {
      await this.copy(directory, legacyZipPath, []);
      await this.verifyArchive(zipPath, initiate);
    } catch (error) {
      await this.cleanup(requestId);
      throw error;
    }
    return zipPath;
  }

  /** Copies a stored archive to a file that the user has chosen. An existing file is replaced once the copy is complete. */
  async snapshotArchive(
    { zipPath, initiate }: { zipPath: string; initiate: ArchiveFacts },
    destination: string,
    assertActive: AssertActive = () => {},
  ): Promise<ArchiveSnapshot> {
    assertFeedbackArchiveDestinationSync(zipPath, destination);
    // The files of feedback that has arrived are deleted.
    if (!(await examine(zipPath))) return { included: false, reason: 'original_unavailable' };
    const release = this.lease(path.basename(path.dirname(zipPath)));
    const temporary = `${destination}.${process.pid}.part`;
    try {
      await this.verifyArchive(zipPath, initiate);
      assertActive();
      await rm(temporary, { force: true });
      const facts = await copyFile(zipPath, temporary, assertActive);
      if (facts.file_sha256 !== initiate.file_sha256.toLowerCase()) {
        throw new FeedbackAttachmentError('Feedback archive has changed');
      }
      assertFeedbackArchiveDestinationSync(zipPath, destination);
      await renameWithRetry(temporary, destination);
      return { included: true, zipPath: destination, size: facts.file_size };
    } finally {
      await rm(temporary, { force: true });
      release();
    }
  }

  /** Keeps the files of a feedback from being deleted until the returned function is called. */
  lease(requestId: string): Dispose {
    this.#leases.set(requestId, (this.#leases.get(requestId) ?? 0) + 1);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      const others = (this.#leases.get(requestId) ?? 1) - 1;
      if (others > 0) return void this.#leases.set(requestId, others);
      this.#leases.delete(requestId);
      // What cannot be deleted now goes with the abandoned files at a later start.
      if (this.#pendingDeletions.delete(requestId)) this.cleanup(requestId).catch(() => {});
    };
  }

  /** Deletes the files of a feedback, as soon as nobody uses them. */
  async cleanup(requestId: string): Promise<void> {
    if (this.#leases.has(requestId)) {
      this.#pendingDeletions.add(requestId);
      return;
    }
    const directory = this.directory(requestId);
    for (const parent of [this.#root, this.#tasks, directory]) {
      if (!(await examine(parent))?.isDirectory()) return;
    }
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const isDeletable = entry.isFile() || entry.isSymbolicLink();
      if (isDeletable && isTaskFile(entry.name)) await unlink(path.join(directory, entry.name));
    }
    // It stays if it holds files of somebody else.
    await rmdir(directory).catch(() => {});
  }

  /** Deletes the files of attempts that were interrupted before `olderThan` and whose feedback was never recorded. */
  async removeAbandoned(recorded: ReadonlySet<string>, olderThan: number): Promise<void> {
    if (!(await examine(this.#tasks))?.isDirectory()) return;
    for (const requestId of await readdir(this.#tasks)) {
      if (recorded.has(requestId) || !feedbackIdSchema.safeParse(requestId).success) continue;
      const stat = await examine(path.join(this.#tasks, requestId));
      if (stat && stat.mtimeMs < olderThan) await this.cleanup(requestId);
    }
  }

  async #isLegacyArchive(file: string): Promise<boolean> {
    if (!this.#temporaryDirectory || !legacyArchivePattern.test(path.basename(file))) return false;
    const [actual, expected] = await Promise.all(
      [path.dirname(file), this.#temporaryDirectory].map((directory) =>
        realpath(directory).catch(() => undefined),
      ),
    );
    return actual !== undefined && actual === expected;
  }
}

function isTaskFile(name: string): boolean {
  return (
    name === feedbackArchiveName || name === ownerFileName || feedbackImageNamePattern.test(name)
  );
}

async function writeOwner(
  directory: string,
  binding: string,
  assertActive: AssertActive,
): Promise<void> {
  const handle = await open(path.join(directory, ownerFileName), 'wx', 0o600);
  try {
    assertActive();
    await handle.writeFile(binding);
    assertActive();
    await handle.sync();
    assertActive();
  } finally {
    await handle.close();
  }
}

async function readOwner(file: string): Promise<string> {
  const stat = await examine(file);
  if (!stat?.isFile() || stat.size > 64) {
    throw new FeedbackAttachmentError('Invalid feedback owner');
  }
  const handle = await openRegularFile(file, stat);
  try {
    return await handle.readFile('utf8');
  } finally {
    await handle.close();
  }
}
