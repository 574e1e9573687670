import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { MemoryImportance, MemoryTarget } from '#shared/memory/memory-records.ts';
import { type CloudCoreSnapshot, cloudMemory, hasCloudMemoryProjection } from '../cloud-memory.ts';
import { DEFAULT_AGENT_NAME, getLocalMemoryDirectory } from './awareness-paths.ts';
import { CapacityLimits } from './capacity-limits.ts';
import {
  ensureMetaForEntries,
  prepareEditedEntryMeta,
  removeEntryMeta,
  setEntryMeta,
} from './entry-meta.ts';
import {
  deduplicate,
  ENTRY_DELIMITER,
  joinEntries,
  normalizeMemoryEntryForDedup,
  splitEntries,
} from './entry-text.ts';
import { withFileLock } from './file-lock.ts';
import { AwarenessIdentityContext } from './identity-context.ts';
import { assertLegacyMemoryWritable } from './legacy-sources.ts';
import {
  capacityError,
  checkContent,
  errorResponse,
  findEntry,
  memoryFileNames,
  type StoreResponse,
  successResponse,
} from './store-response.ts';
import { readEditedTextFile } from './text-file.ts';

const targets: readonly MemoryTarget[] = ['memory', 'user'];
const rule = '═'.repeat(46);

const log = createCategoryLogger('MemoryStore');
const instances = new Map<string, MemoryStore>();

/**
 * Keeps an agent's notes and its profile of the user, each as a file of entries. Every change reads the file again
 * under its lock, so that no entry of another task is lost.
 */
export class MemoryStore {
  readonly agentName: string;
  readonly identity = new AwarenessIdentityContext();
  memoryEntries: string[] = [];
  userEntries: string[] = [];
  /** The `MEMORY.md` from which the entries were last loaded. */
  loadedProjection = '';
  readonly #capacity = new CapacityLimits();

  constructor(agentName = DEFAULT_AGENT_NAME) {
    this.agentName = agentName;
  }

  /** Returns the agent's store for the identity that calls. */
  static getInstance(agentName = DEFAULT_AGENT_NAME): MemoryStore {
    const known = instances.get(agentName);
    if (known?.identity.matches(new AwarenessIdentityContext())) return known;
    const store = new MemoryStore(agentName);
    instances.set(agentName, store);
    return store;
  }

  async loadFromDisk(): Promise<void> {
    this.identity.assertCurrent();
    this.loadedProjection = this.pathFor('memory');
    for (const target of targets) await this.#reloadTarget(target);
    if (hasCloudMemoryProjection(this.agentName)) return;
    await Promise.all(
      targets.map((target) =>
        ensureMetaForEntries(this.agentName, this.getEntries(target), target),
      ),
    );
    log.info('MemoryStore loaded from disk', {
      memoryEntries: this.memoryEntries.length,
      userEntries: this.userEntries.length,
      memoryBytes: this.getByteCount('memory'),
      userBytes: this.getByteCount('user'),
    });
  }

  getEntries(target: MemoryTarget): readonly string[] {
    return target === 'user' ? this.userEntries : this.memoryEntries;
  }

  /** Returns the size of the target's file. */
  getByteCount(target: MemoryTarget): number {
    return byteLength(this.getEntries(target));
  }

  getByteLimit(target: MemoryTarget): number {
    return this.#capacity.getLimit(target);
  }

  /** Returns the earlier refusal of the same text, as long as the target has not changed since. */
  priorCapacityError(target: MemoryTarget, capacityIntent: string): StoreResponse | undefined {
    const rejection = this.#capacity.find(target, capacityIntent, this.getByteCount(target));
    return rejection && capacityError(target, rejection);
  }

  async add(
    target: MemoryTarget,
    content = '',
    importance?: MemoryImportance,
    assertWriteAllowed?: () => void,
    capacityIntent?: string,
  ): Promise<StoreResponse> {
    const entry = content.trim();
    const refusal = entry === '' ? 'content is required for add.' : checkContent(entry);
    if (refusal) return errorResponse(target, refusal);
    return this.#change(target, async (entries) => {
      assertWriteAllowed?.();
      const form = normalizeMemoryEntryForDedup(entry);
      const same = entries.find((each) => normalizeMemoryEntryForDedup(each) === form);
      if (same !== undefined) {
        if (importance) await setEntryMeta(this.agentName, same, { importance }, target);
        return successResponse(target, 'Entry already exists.', { isChanged: false });
      }
      const next = [...entries, entry];
      const rejection = this.#capacity.check(
        target,
        byteLength(entries),
        byteLength(next),
        capacityIntent,
      );
      if (rejection) return capacityError(target, rejection);
      await this.#writeEntries(target, next, importance);
      await setEntryMeta(this.agentName, entry, { importance }, target);
      return successResponse(target, 'Entry added.');
    });
  }

  async replace(
    target: MemoryTarget,
    oldText = '',
    content = '',
    importance?: MemoryImportance,
    capacityIntent?: string,
  ): Promise<StoreResponse> {
    const needle = oldText.trim();
    const entry = content.trim();
    if (needle === '') return errorResponse(target, 'old_text is required for replace.');
    const refusal =
      entry === '' ? 'content is required for replace. Use remove to delete.' : checkContent(entry);
    if (refusal) return errorResponse(target, refusal);
    return this.#change(target, async (entries) => {
      const found = findEntry(target, entries, needle, 'replace');
      if (typeof found !== 'number') return found;
      const old = entries[found]!;
      if (old === entry) {
        if (importance) await setEntryMeta(this.agentName, entry, { importance }, target);
        return successResponse(target, 'Entry is already current.', { isChanged: false });
      }
      const next = deduplicate(entries.with(found, entry));
      const rejection = this.#capacity.check(
        target,
        byteLength(entries),
        byteLength(next),
        capacityIntent,
      );
      if (rejection) return capacityError(target, rejection);
      const removeRetiredMeta = await prepareEditedEntryMeta(
        this.agentName,
        target,
        entries,
        next,
        this.identity,
      );
      await this.#writeEntries(target, next, importance);
      await removeRetiredMeta();
      if (importance) await setEntryMeta(this.agentName, entry, { importance }, target);
      return successResponse(target, 'Entry replaced.', { removed: old });
    });
  }

  async remove(target: MemoryTarget, oldText = ''): Promise<StoreResponse> {
    const needle = oldText.trim();
    if (needle === '') return errorResponse(target, 'old_text is required for remove.');
    return this.#change(target, async (entries) => {
      const found = findEntry(target, entries, needle, 'remove');
      if (typeof found !== 'number') return found;
      const removed = entries[found]!;
      await this.#writeEntries(target, entries.toSpliced(found, 1));
      await removeEntryMeta(this.agentName, removed, target);
      return successResponse(target, 'Entry removed.', { removed });
    });
  }

  /**
   * Replaces all entries, for example after the user has edited the file. `change` gets the current ones and may
   * throw to keep them. The importance and age of entries that are only reworded are kept.
   */
  async replaceEntries(
    target: MemoryTarget,
    change: (entries: readonly string[]) => readonly string[],
  ): Promise<void> {
    await withFileLock(this.pathFor(target), this.identity, async () => {
      const entries = await this.#reloadTarget(target);
      const next = deduplicate(change(entries));
      const removeRetiredMeta = await prepareEditedEntryMeta(
        this.agentName,
        target,
        entries,
        next,
        this.identity,
      );
      await this.#writeEntries(target, next);
      await removeRetiredMeta();
    });
  }

  /** Returns the part of a session's first reminder that holds the notes and the profile. */
  formatCoreForSystemPrompt(usageGuidance: string, cloudCore?: CloudCoreSnapshot): string {
    const blocks = targets.flatMap((target) => {
      const file = cloudCore?.files.find(
        ({ path: name }) => name === `/${memoryFileNames[target]}`,
      );
      const rows = file?.rows.toSorted((a, b) => a.entry.from - b.entry.from);
      const entries = rows ? rows.map(({ content }) => content) : this.getEntries(target);
      if (entries.length === 0) return [];
      return [this.promptHeader(target) + entries.join(ENTRY_DELIMITER)];
    });
    if (blocks.length === 0) return '';
    return [...blocks, usageGuidance].filter((text) => text !== '').join('\n\n');
  }

  promptHeader(target: MemoryTarget): string {
    const label =
      target === 'user' ? 'USER PROFILE (who the user is)' : 'MEMORY (your personal notes)';
    const guard = `Change it only with the \`memory\` tool (target "${target}").`;
    return [rule, label + this.#describeUsage(target), guard, rule, ''].join('\n');
  }

  /** Returns the target's file, or its copy in the cloud memory's projection. */
  pathFor(target: MemoryTarget): string {
    const directory =
      cloudMemory.projections.get(this.agentName)?.directory ??
      getLocalMemoryDirectory(this.agentName);
    return path.join(directory, memoryFileNames[target]);
  }

  #describeUsage(target: MemoryTarget): string {
    if (hasCloudMemoryProjection(this.agentName)) return '';
    const [count, limit] = [this.getByteCount(target), this.getByteLimit(target)];
    const percent = limit === 0 ? 0 : Math.min(100, Math.floor((count / limit) * 100));
    return ` [${percent}% — ${count.toLocaleString()}/${limit.toLocaleString()} bytes]`;
  }

  async #change(
    target: MemoryTarget,
    action: (entries: readonly string[]) => Promise<StoreResponse>,
  ): Promise<StoreResponse> {
    this.#assertWritable();
    return withFileLock(this.pathFor(target), this.identity, async () =>
      action(await this.#reloadTarget(target)),
    );
  }

  async #reloadTarget(target: MemoryTarget): Promise<readonly string[]> {
    const text = (await readEditedTextFile(this.pathFor(target))) ?? '';
    const entries = deduplicate(splitEntries(text));
    this.#setEntries(target, entries);
    return entries;
  }

  #assertWritable(): void {
    const projection = cloudMemory.projections.get(this.agentName);
    if (projection && !projection.writer) throw new Error('Cloud memory projection is read-only');
  }

  #setEntries(target: MemoryTarget, entries: readonly string[]): void {
    if (target === 'user') this.userEntries = [...entries];
    else this.memoryEntries = [...entries];
  }

  async #writeEntries(
    target: MemoryTarget,
    entries: readonly string[],
    importance?: MemoryImportance,
  ): Promise<void> {
    this.#assertWritable();
    const writer = cloudMemory.projections.get(this.agentName)?.writer;
    if (writer) {
      await writer.writeEntries(target, this.getEntries(target), entries, importance);
      this.#setEntries(target, entries);
      return;
    }
    const file = this.pathFor(target);
    assertLegacyMemoryWritable(file);
    await this.identity.writeFile(file, joinEntries(entries));
    this.#setEntries(target, entries);
  }
}

function byteLength(entries: readonly string[]): number {
  return Buffer.byteLength(joinEntries(entries));
}
