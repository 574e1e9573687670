import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AGENT_TRACE_JOURNAL_DEFAULTS } from './defaults.ts';
import {
  appendMutations,
  INDEX_FILE,
  INDEX_LOG_FILE,
  type IndexMutation,
  type JournalIndex,
  readIndex,
  snapshotText,
} from './journal-index.ts';
import { DiagnosticStorageBudget } from './storage-budget.ts';

const RECONCILE_INTERVAL_MS = 60 * 60 * 1000;
const RECONCILE_STABLE_MS = 10 * 60 * 1000;
const dataFile = /^[0-9a-f]{32}-[0-9a-f]{16}\.json$/;
const temporarySuffix = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

interface Options {
  /** The directory of all journals. */
  directory: string;
  scope: string;
  limits: typeof AGENT_TRACE_JOURNAL_DEFAULTS;
  /** How long all journals pause after a failed write. */
  cooldownMs: number;
  /** Throws once the journal may not write any more. */
  assertActive: () => void;
  /** Called when the budget has removed all files. */
  onReset: () => void;
}

/** The files of one journal: its spans, the index, and the log of the changes of the index. */
export class JournalFiles {
  readonly #options: Options;
  readonly #directory: string;
  readonly #budget: DiagnosticStorageBudget;
  readonly #unregister: Dispose;
  /** Changes of the index, as lines of its log, that are not on disk yet. */
  #unsaved: string[] = [];
  /** Set if the log on disk cannot be continued. */
  #needsSnapshot = false;
  #hasPrivacyMarker = false;
  #reconciledAt = -Infinity;

  constructor(options: Options) {
    const { directory, scope, onReset } = options;
    this.#options = options;
    this.#directory = path.join(directory, scope);
    this.#budget = DiagnosticStorageBudget.forDirectory(directory);
    this.#unregister = this.#budget.registerScope(scope, () => {
      this.#unsaved = [];
      this.#needsSnapshot = false;
      this.#hasPrivacyMarker = false;
      this.#reconciledAt = -Infinity;
      onReset();
    });
  }

  /** No journal may write before this time. */
  get retryAt(): number {
    return this.#budget.retryAt;
  }

  get hasNotedChanges(): boolean {
    return this.#unsaved.length > 0;
  }

  get hasUnsavedChanges(): boolean {
    return this.hasNotedChanges || this.#needsSnapshot;
  }

  async readIndex(): Promise<JournalIndex> {
    const { index, isTorn } = await readIndex(this.#directory, this.#options.scope);
    // The next line would join the incomplete one, and both would be lost.
    if (isTorn) this.#needsSnapshot = true;
    return index;
  }

  /** Remembers a change of the index for the next `saveIndex`. */
  noteChange(mutation: IndexMutation): void {
    this.#unsaved.push(`${JSON.stringify(mutation)}\n`);
  }

  /** Has the next `saveIndex` write the whole index, because not all changes were noted. */
  requireSnapshot(): void {
    this.#needsSnapshot = true;
  }

  discardChanges(): void {
    this.#unsaved = [];
  }

  /** Stores the changes of the index. */
  async saveIndex(index: JournalIndex): Promise<void> {
    const { scope, limits, cooldownMs } = this.#options;
    await this.ensurePrivacyMarker();
    if (!this.#needsSnapshot) {
      const lines = this.#unsaved.join('');
      if (lines === '') return;
      // A write that fails may leave half a line.
      this.#needsSnapshot = true;
      const size = await this.#budget.admit(
        {
          scope,
          file: path.join(this.#directory, INDEX_LOG_FILE),
          bytes: Buffer.byteLength(lines),
          isAppended: true,
          maxBytes: limits.maxBytes,
          cooldownMs,
        },
        () => appendMutations(this.#directory, lines),
      );
      this.#unsaved = [];
      this.#needsSnapshot = size > limits.indexLogMaxBytes;
      if (!this.#needsSnapshot) return;
    }
    const text = await snapshotText(this.#directory, scope, index);
    await this.#write(path.join(this.#directory, INDEX_FILE), text, true);
    await this.#budget.remove(scope, path.join(this.#directory, INDEX_LOG_FILE));
    this.#unsaved = [];
    this.#needsSnapshot = false;
  }

  /** Stores a span. Only privileged ones may use the reserve. */
  writeSpan(ref: string, text: string, isPrivileged: boolean): Promise<void> {
    return this.#write(this.#fileOf(ref), text, isPrivileged);
  }

  /** Returns the text of a span, or undefined if it cannot be read. */
  readSpan(ref: string): Promise<string | undefined> {
    return readFile(this.#fileOf(ref), 'utf8').catch(() => undefined);
  }

  removeSpan(ref: string): Promise<void> {
    return this.#budget.remove(this.#options.scope, this.#fileOf(ref));
  }

  /** Returns the space that the files use. */
  measure(): Promise<number> {
    return this.#budget.measure(this.#options.scope);
  }

  /** Removes all files. The journal begins anew. */
  reset(): Promise<void> {
    return this.#budget.reset(this.#options.scope);
  }

  removeOldScopes(): Promise<void> {
    const { maxBytes, retentionMs } = this.#options.limits;
    return this.#budget.removeOldScopes(maxBytes, retentionMs);
  }

  /** Removes files that a crash has left without an entry. */
  async removeLeftovers({ entries }: JournalIndex): Promise<void> {
    const now = Date.now();
    if (this.#reconciledAt + RECONCILE_INTERVAL_MS > now) return;
    this.#reconciledAt = now;
    const isOurs = (name: string): boolean =>
      dataFile.test(name) || name === INDEX_FILE || name === INDEX_LOG_FILE;
    for (const name of await readdir(this.#directory)) {
      const isLeftover = temporarySuffix.test(name)
        ? isOurs(name.replace(temporarySuffix, ''))
        : dataFile.test(name) && !entries.has(path.basename(name, '.json'));
      if (!isLeftover) continue;
      const file = path.join(this.#directory, name);
      try {
        const found = await lstat(file);
        if (found.isFile() && found.mtimeMs + RECONCILE_STABLE_MS <= now) {
          await this.#budget.remove(this.#options.scope, file);
        }
      } catch {
        // The next run tries again.
      }
    }
  }

  /** Creates the directory, which only this user can read and which backups leave out. */
  async ensurePrivacyMarker(): Promise<void> {
    if (this.#hasPrivacyMarker) return;
    await this.#budget.ensurePrivacyMarker(this.#options.scope);
    this.#hasPrivacyMarker = true;
  }

  close(): void {
    this.#unregister();
  }

  async #write(file: string, text: string, isPrivileged: boolean): Promise<void> {
    const { scope, limits, cooldownMs, assertActive } = this.#options;
    assertActive();
    await this.ensurePrivacyMarker();
    const { maxBytes } = limits;
    // A small budget must not consist of its reserve.
    const reserve = Math.min(limits.exceptionReserveBytes, maxBytes / 4);
    await this.#budget.admit(
      {
        scope,
        file,
        bytes: Buffer.byteLength(text),
        maxBytes: isPrivileged ? maxBytes : maxBytes - reserve,
        cooldownMs,
      },
      () =>
        writeFileAtomic(file, text, {
          temporaryPrefix: `${path.basename(file)}.`,
          beforePublish: assertActive,
        }),
    );
  }

  #fileOf(ref: string): string {
    return path.join(this.#directory, `${ref}.json`);
  }
}
