import { randomUUID } from 'node:crypto';
import type { FeedbackFailureNotice } from '#shared/diagnostics/feedback-timeline.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type FileSystem, isDiagnosticId, TimelineFiles } from './timeline-files.ts';
import {
  type TimelineSnapshot,
  type TimelineSummary,
  timelineSchema,
  toLabel,
  toSafeError,
} from './timeline-record.ts';
import {
  append,
  applyFailure,
  applyState,
  createTimeline,
  definedCounts,
  restoreTimeline,
  type Timeline,
  toNotice,
  toText,
} from './timeline.ts';
import type {
  FeedbackDiagnostics,
  FeedbackEvent,
  FeedbackFailure,
  FeedbackStateUpdate,
  TimelineStart,
} from './types.ts';

const timelineFile = 'timeline.json';
const maxMemoryTimelines = 3;
const maxMemoryBytes = 1024 * 1024;
const maxDiskTimelines = 50;
const maxDiskBytes = 8 * 1024 * 1024;
const maxTimelineBytes = 1024 * 1024;
const maxBufferedChanges = 100;
/** Changes are functions, so their size is that of the largest event. */
const bufferedChangeBytes = 1500;
const defaultPersistTimeoutMs = 100;
const maxPersistTimeoutMs = 1000;
const criticalEvent = /(?:^|[-.])(?:failed|completed|exported|export-started)$/;

/** A change of a timeline. Returns whether it changed anything. */
type Change = (timeline: Timeline, time: string) => boolean;

/** Changes that arrived for a timeline that may still be restored from the disk. */
interface Provisional {
  changes: { apply: Change; time: string }[];
  droppedEvents: number;
}

export interface RecorderOptions {
  rootPath: string;
  now?: () => number;
  createId?: () => string;
  /** How long a step of a feedback waits for the disk, at most one second. */
  persistTimeoutMs?: number;
  fileSystem?: FileSystem;
  /** Called when a timeline could not be stored. It stays in memory. */
  onError?: (error: unknown) => void;
}

export class FeedbackDiagnosticRecorder implements FeedbackDiagnostics {
  readonly #files: TimelineFiles;
  readonly #now: () => number;
  readonly #createId: () => string;
  readonly #persistTimeoutMs: number;
  readonly #onError: (error: unknown) => void;
  readonly #timelines = new Map<string, Timeline>();
  readonly #provisional = new Map<string, Provisional>();
  /** The sizes of the stored timelines. */
  readonly #diskBytes = new Map<string, number>();
  readonly #restored: Promise<void>;
  #isRestored = false;
  /** The last of the writes, which run one after the other. */
  #writes: Promise<void>;

  constructor({
    rootPath,
    now = Date.now,
    createId = randomUUID,
    persistTimeoutMs = defaultPersistTimeoutMs,
    fileSystem,
    onError = () => {},
  }: RecorderOptions) {
    this.#files = new TimelineFiles(rootPath, fileSystem);
    this.#now = now;
    this.#createId = createId;
    this.#persistTimeoutMs = Number.isFinite(persistTimeoutMs)
      ? Math.min(Math.max(persistTimeoutMs, 1), maxPersistTimeoutMs)
      : defaultPersistTimeoutMs;
    this.#onError = onError;
    this.#restored = this.#restore();
    this.#writes = this.#restored;
  }

  async start(start: TimelineStart): Promise<{ diagnosticId: string }> {
    const diagnosticId = this.#newId();
    const time = this.#time();
    const timeline = createTimeline(diagnosticId, start, time);
    append(timeline, { phase: 'preparation', event: 'started', critical: true }, time);
    this.#timelines.set(diagnosticId, timeline);
    await this.#persist(timeline, true);
    this.#boundMemory();
    return { diagnosticId };
  }

  async record(diagnosticId: string, event: FeedbackEvent): Promise<void> {
    const name = toLabel(event.event) ?? 'unknown';
    const phase = toLabel(event.phase) ?? 'unknown';
    const isBuffered = !this.#timelines.has(diagnosticId);
    const isCritical =
      event.critical === true || criticalEvent.test(name) || (isBuffered && phase === 'diagnostic');
    const error = event.error === undefined ? undefined : toSafeError(event.error);
    const counts = definedCounts(event);
    await this.#change(diagnosticId, isCritical, (timeline, time) => {
      const critical = isCritical || undefined;
      append(timeline, { phase, event: name, error, critical, ...counts }, time);
      return true;
    });
  }

  async updateState(diagnosticId: string, update: FeedbackStateUpdate): Promise<void> {
    await this.#change(diagnosticId, false, (timeline, time) => applyState(timeline, update, time));
  }

  async fail(diagnosticId: string, failure: FeedbackFailure): Promise<void> {
    await this.#change(diagnosticId, true, (timeline, time) =>
      applyFailure(timeline, failure, time),
    );
  }

  async snapshot(diagnosticId: string, accountScope: string): Promise<TimelineSnapshot> {
    const { summary, events } = await this.#findOwned(diagnosticId, accountScope);
    return structuredClone({ summary, events });
  }

  async listFailures(accountScope: string): Promise<FeedbackFailureNotice[]> {
    await this.#restored;
    return [...this.#timelines.values()]
      .filter(({ summary }) => summary.accountScope === accountScope)
      .filter(({ summary }) => summary.notificationSequence > summary.acknowledgedSequence)
      .map(({ summary }) => toNotice(summary))
      .filter((notice) => notice !== undefined);
  }

  async claim(
    diagnosticId: string,
    sequence: number,
    owner: string,
    check: () => boolean,
  ): Promise<FeedbackFailureNotice | undefined> {
    const timeline = await this.#findOwned(diagnosticId, owner);
    const { summary } = timeline;
    if (!check() || !toNotice(summary)) return undefined;
    const isCurrent = Number.isSafeInteger(sequence) && sequence === summary.notificationSequence;
    if (!isCurrent || sequence <= summary.claimedSequence) return undefined;
    summary.claimedSequence = sequence;
    const event = { phase: 'diagnostic', event: 'notice-claimed', critical: true };
    append(timeline, { ...event, claimedSequence: sequence }, this.#time());
    const notice = toNotice(summary);
    await this.#persist(timeline, true);
    return notice;
  }

  async acknowledgeFailure(
    diagnosticId: string,
    sequence: number,
    owner: string,
    callback: (summary: TimelineSummary) => void,
  ): Promise<boolean> {
    const timeline = await this.#findOwned(diagnosticId, owner);
    const { summary } = timeline;
    if (!toNotice(summary) || sequence !== summary.notificationSequence) return false;
    callback(structuredClone(summary));
    summary.acknowledgedSequence = sequence;
    append(
      timeline,
      { phase: 'diagnostic', event: 'notice-dismissed', critical: true },
      this.#time(),
    );
    await this.#persist(timeline, true);
    return true;
  }

  #newId(): string {
    let id: string | undefined;
    try {
      id = this.#createId();
    } catch {
      // A random id serves as well.
    }
    return isDiagnosticId(id) && !this.#isTaken(id) ? id : randomUUID();
  }

  #isTaken(id: string): boolean {
    return this.#timelines.has(id) || this.#provisional.has(id) || this.#diskBytes.has(id);
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }

  async #findOwned(diagnosticId: string, owner: string): Promise<Timeline> {
    if (!isDiagnosticId(diagnosticId)) throw new Error('Invalid diagnostic ID');
    if (!this.#timelines.has(diagnosticId)) await this.#restored;
    const timeline = this.#timelines.get(diagnosticId);
    if (!timeline) throw new Error('Unknown diagnostic record');
    if (timeline.summary.accountScope !== owner) {
      throw new Error('Diagnostic account scope mismatch');
    }
    return timeline;
  }

  /** Applies a change now or, if the timeline may still be on the disk, once all have been restored. */
  async #change(diagnosticId: string, isCritical: boolean, apply: Change): Promise<void> {
    if (!isDiagnosticId(diagnosticId)) return;
    const time = this.#time();
    const timeline = this.#timelines.get(diagnosticId);
    if (timeline && !this.#provisional.has(diagnosticId)) {
      if (apply(timeline, time)) await this.#persist(timeline, isCritical);
      return;
    }
    if (this.#isRestored) return;
    this.#buffer(diagnosticId, { apply, time });
    this.#boundMemory();
    await waitAtMost(this.#persistTimeoutMs, this.#restored);
  }
  #buffer(diagnosticId: string, change: Provisional['changes'][number]): void {
    const buffer = this.#provisional.get(diagnosticId) ?? { changes: [], droppedEvents: 0 };
    this.#provisional.set(diagnosticId, buffer);
    buffer.changes.push(change);
    if (buffer.changes.length <= maxBufferedChanges) return;
    buffer.changes.shift();
    buffer.droppedEvents += 1;
  }

  /** Forgets the oldest of the timelines that are only in memory. */
  #boundMemory(): void {
    const known = [...this.#timelines.values()]
      .filter(({ summary }) => summary.storage === 'memory')
      .map((timeline) => ({
        updatedAt: timeline.summary.updatedAt,
        bytes: Buffer.byteLength(toText(timeline)),
        drop: () => this.#timelines.delete(timeline.summary.diagnosticId),
      }));
    const provisional = [...this.#provisional].map(([id, { changes }]) => ({
      updatedAt: changes.at(-1)?.time ?? '',
      bytes: changes.length * bufferedChangeBytes,
      drop: () => this.#provisional.delete(id),
    }));
    // Reversed first, since the sort keeps the order of equal times.
    const newestFirst = [...known, ...provisional]
      .toReversed()
      .toSorted((a, b) => compare(b.updatedAt, a.updatedAt));
    let bytes = 0;
    for (const [index, timeline] of newestFirst.entries()) {
      bytes += timeline.bytes;
      if (index >= maxMemoryTimelines || bytes > maxMemoryBytes) timeline.drop();
    }
  }

  async #restore(): Promise<void> {
    try {
      for (const id of await this.#files.list()) await this.#restoreTimeline(id);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') this.#onError(error);
    }
    this.#isRestored = true;
    for (const [id, { changes, droppedEvents }] of this.#provisional) {
      const timeline = this.#timelines.get(id);
      if (!timeline) continue;
      for (const { apply, time } of changes) apply(timeline, time);
      if (droppedEvents > 0) {
        timeline.summary.truncated = timeline.summary.incomplete = true;
        timeline.summary.droppedEvents += droppedEvents;
      }
      // Writes wait for the restore, so it cannot wait for them.
      void this.#persist(timeline, true);
    }
    this.#provisional.clear();
  }

  async #restoreTimeline(id: string): Promise<void> {
    if (this.#timelines.has(id)) return;
    let directory: string | undefined;
    try {
      directory = await this.#files.safeDirectory(id);
      const { text, size } = await this.#files.readBounded(
        directory,
        timelineFile,
        maxTimelineBytes,
      );
      const { data } = timelineSchema.safeParse(parseJson(text));
      if (data?.summary.diagnosticId !== id) {
        await this.#files.remove(directory);
        throw new Error('Invalid diagnostic file');
      }
      this.#diskBytes.set(id, size);
      this.#timelines.set(id, restoreTimeline(data));
    } catch (error) {
      // A process that was killed during its first write has left only the directory.
      if (directory !== undefined && errorCode(error) === 'ENOENT')
        await this.#files.remove(directory).catch(this.#onError);
      else this.#onError(error);
    }
  }

  /** Stores the timeline. The caller waits only until the deadline, and never sees a failure. */
  async #persist(timeline: Timeline, isCritical: boolean): Promise<void> {
    const { revision } = timeline;
    this.#writes = this.#writes
      .then(() => this.#write(timeline, revision, isCritical))
      .catch((error: unknown) => this.#onError(error));
    await waitAtMost(this.#persistTimeoutMs, this.#writes);
  }

  async #write(timeline: Timeline, wanted: number, isCritical: boolean): Promise<void> {
    const { summary, revision } = timeline;
    const { diagnosticId } = summary;
    const isKnown = (): boolean => this.#timelines.get(diagnosticId) === timeline;
    const written = isCritical ? timeline.syncedRevision : timeline.persistedRevision;
    if (!isKnown() || written >= wanted) return;
    const text = toText(timeline);
    const bytes = Buffer.byteLength(text);
    if (!(await this.#admit(timeline, bytes))) return;
    const isNew = !timeline.directoryCreated;
    const directory = await this.#files.safeDirectory(diagnosticId, true, isNew);
    timeline.directoryCreated = true;
    this.#diskBytes.set(diagnosticId, bytes);
    await this.#files.atomicWrite(directory, timelineFile, text, isCritical);
    if (isKnown()) {
      summary.storage = 'disk';
      timeline.persistedRevision = revision;
      if (isCritical) timeline.syncedRevision = revision;
    } else {
      // It was forgotten meanwhile, to save memory.
      await this.#files.remove(directory);
      this.#diskBytes.delete(diagnosticId);
    }
  }

  /** Makes room on the disk. Returns false if the timeline has to stay in memory. */
  async #admit(timeline: Timeline, bytes: number): Promise<boolean> {
    const { diagnosticId } = timeline.summary;
    const isOverBudget = (): boolean => {
      const isNew = !this.#diskBytes.has(diagnosticId);
      const others = [...this.#diskBytes.values()].reduce((sum, size) => sum + size, 0);
      const total = others - (this.#diskBytes.get(diagnosticId) ?? 0) + bytes;
      return (isNew && this.#diskBytes.size >= maxDiskTimelines) || total > maxDiskBytes;
    };
    if (!isOverBudget()) return true;
    const oldestFirst = [...this.#timelines.values()]
      .filter((other) => other !== timeline && other.directoryCreated && !other.summary.active)
      .toSorted((a, b) => compare(a.summary.keyStateChangedAt, b.summary.keyStateChangedAt));
    for (const other of oldestFirst) {
      await this.#remove(other);
      if (!isOverBudget()) return true;
    }
    timeline.summary.storage = 'memory';
    return false;
  }

  /** Removes an inactive timeline. One that is used again meanwhile stays in memory. */
  async #remove(timeline: Timeline): Promise<void> {
    const { summary, revision } = timeline;
    const { diagnosticId } = summary;
    const isUnused = (): boolean =>
      !summary.active &&
      timeline.revision === revision &&
      this.#timelines.get(diagnosticId) === timeline;
    if (!isUnused()) return;
    if (timeline.directoryCreated) {
      // A directory that is missing or was replaced by a link is none of ours any more.
      const directory = await this.#files.safeDirectory(diagnosticId).catch(() => undefined);
      if (!isUnused()) return;
      if (directory !== undefined) await this.#files.remove(directory);
      this.#diskBytes.delete(diagnosticId);
    }
    if (isUnused()) {
      this.#timelines.delete(diagnosticId);
      return;
    }
    summary.storage = 'memory';
    timeline.directoryCreated = false;
    timeline.persistedRevision = timeline.syncedRevision = -1;
  }
}

function compare(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
