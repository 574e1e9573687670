import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import {
  type DebugRunManifest,
  type RendererDebugEvent,
  storageIdSchema,
} from '#shared/chat-session/agent-loop-debug.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { DebugRun } from './debug-run.ts';
import type {
  AgentLoopDebugObserver,
  DebugExport,
  DebugRunPage,
  DebugStatus,
  DebugTurnContext,
  FinalRunStatus,
} from './observer.ts';
import { listStorageIds, readEvents, readManifest, zipRun } from './run-files.ts';
import { summarizeSdkMessage, summarizeSessionEvent, toDisplayLabel } from './summaries.ts';

const defaultEventLimit = 200;
const maxEventLimit = 2000;

interface Deps {
  root: string;
  preference: { get(): boolean; set(enabled: boolean): void };
  now: () => number;
  /** Returns null if the user cancels. */
  chooseExportPath: (fileName: string) => Promise<string | null>;
  openPath: (directory: string) => Promise<void>;
  log: CategoryLogger;
}

/** Keeps one directory per recorded turn, with a manifest and an event log. */
export class AgentLoopDebugService implements AgentLoopDebugObserver {
  readonly #deps: Deps;
  /** The runs of this process, by storage id. */
  readonly #runs = new Map<string, DebugRun>();
  readonly #runningBySubChat = new Map<string, DebugRun>();
  #isEnabled: boolean | undefined;
  #isClearing = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getStatus(): DebugStatus {
    this.#isEnabled ??= this.#deps.preference.get();
    return { available: true, enabled: this.#isEnabled, captureMode: 'safe-metadata' };
  }

  setEnabled(enabled: boolean): DebugStatus {
    this.#deps.preference.set(enabled);
    this.#isEnabled = enabled;
    return this.getStatus();
  }

  startTurn(subChatId: string, runId: string): void {
    if (this.#isClearing || !this.getStatus().enabled) return;
    const { now, log } = this.#deps;
    const storageId = `${String(now()).padStart(13, '0')}-${randomBytes(4).toString('hex')}`;
    const startedAt = new Date(now()).toISOString();
    const run = new DebugRun(
      { storageId, status: 'running', startedAt, eventCount: 0, subChatId, runId },
      { directory: this.#directoryOf(storageId), now, log },
    );
    this.#runs.set(storageId, run);
    this.#runningBySubChat.set(subChatId, run);
    run.record('executor', 'turn.started');
  }

  updateTurnContext(subChatId: string, context: DebugTurnContext): void {
    const run = this.#findRecording(subChatId);
    if (!run) return;
    const { traceId, sessionId, ...given } = context;
    const labels = Object.fromEntries(
      Object.entries(given).map(([name, label]) => [name, toDisplayLabel(label)]),
    );
    Object.assign(run.manifest, { traceId, sessionId }, labels);
    run.record('executor', 'turn.context-updated', { hasSessionId: Boolean(sessionId), ...labels });
  }

  observeSdkSubmit(subChatId: string, message: unknown): void {
    this.#findRecording(subChatId)?.record('sdk', 'sdk.submit', summarizeSdkMessage(message));
  }

  observeSdkMessage(subChatId: string, message: unknown): void {
    this.#findRecording(subChatId)?.record('sdk', 'sdk.message', summarizeSdkMessage(message));
  }

  observeSessionEvent(subChatId: string, event: SessionEvent): void {
    this.#findRecording(subChatId)?.record('session', event.type, summarizeSessionEvent(event));
  }

  observeProjectionEvent(subChatId: string, event: SessionEvent): void {
    this.#findRecording(subChatId)?.record('projection', event.type, summarizeSessionEvent(event));
  }

  observeIpcEvent(subChatId: string, name: string, delivered: boolean): void {
    this.#findRecording(subChatId)?.record('ipc', name, { delivered });
  }

  /** Accepts the event even if the turn has just ended, because a page always learns of that later. */
  observeRendererEvent({ name, runId, traceId }: RendererDebugEvent): void {
    if (!this.#isEnabled || this.#isClearing) return;
    [...this.#runs.values()]
      .findLast(
        ({ manifest }) => manifest.runId === runId || (traceId && manifest.traceId === traceId),
      )
      ?.record('renderer', name);
  }

  finishTurn(subChatId: string, status: FinalRunStatus): void {
    this.#runningBySubChat.get(subChatId)?.finishState(status);
    this.#runningBySubChat.delete(subChatId);
  }

  async listRuns(): Promise<DebugRunManifest[]> {
    const manifests: DebugRunManifest[] = [];
    const storageIds = new Set([...(await listStorageIds(this.#deps.root)), ...this.#runs.keys()]);
    for (const storageId of storageIds) {
      const manifest = await this.#readManifest(storageId).catch(() => undefined);
      if (manifest) manifests.push(manifest);
    }
    return manifests.sort((a, b) => b.startedAt.localeCompare(a.startedAt));
  }

  async getRun(storageId: string, limit = defaultEventLimit): Promise<DebugRunPage | null> {
    const directory = await this.#flushed(storageId);
    const manifest = await this.#readManifest(storageId);
    if (!manifest) return null;
    const events = await readEvents(directory);
    const shown = Math.min(Math.max(Math.floor(limit), 1), maxEventLimit);
    return { manifest, events: events.slice(-shown), hasMore: events.length > shown };
  }

  async openRunFolder(storageId: string): Promise<{ success: boolean }> {
    const directory = await this.#flushed(storageId);
    if (!(await this.#readManifest(storageId))) return { success: false };
    await this.#deps.openPath(directory);
    return { success: true };
  }

  async exportRun(storageId: string): Promise<DebugExport> {
    const archive = await zipRun(await this.#flushed(storageId));
    const filePath = await this.#deps.chooseExportPath(`agent-loop-${storageId}.zip`);
    if (!filePath) return { cancelled: true };
    await writeFile(filePath, archive);
    this.#deps.log.info('AgentLoop debug run exported', { storageId, bytes: archive.length });
    return { cancelled: false, filePath };
  }

  async clearRuns(): Promise<{ success: true }> {
    if (this.#isClearing) throw busy('AgentLoop debug runs are already being cleared');
    if (this.#runningBySubChat.size > 0) {
      throw busy('AgentLoop debug runs cannot be cleared while a turn is running');
    }
    this.#isClearing = true;
    try {
      await this.flushWrites();
      await rm(this.#deps.root, { recursive: true, force: true });
      this.#runs.clear();
      this.#deps.log.info('AgentLoop debug runs cleared');
      return { success: true };
    } finally {
      this.#isClearing = false;
    }
  }

  async flushWrites(): Promise<void> {
    await Promise.all([...this.#runs.values()].map((run) => run.flush()));
  }

  #findRecording(subChatId: string): DebugRun | undefined {
    return this.#isEnabled ? this.#runningBySubChat.get(subChatId) : undefined;
  }

  async #readManifest(storageId: string): Promise<DebugRunManifest | undefined> {
    const live = this.#runs.get(storageId);
    return live ? { ...live.manifest } : readManifest(this.#directoryOf(storageId));
  }

  /** Returns the run's directory once it holds every event recorded so far. */
  async #flushed(storageId: string): Promise<string> {
    const directory = this.#directoryOf(storageId);
    await this.#runs.get(storageId)?.flush();
    return directory;
  }

  /** Throws for a malformed id, which could otherwise name any directory. */
  #directoryOf(storageId: string): string {
    return path.join(this.#deps.root, storageIdSchema.parse(storageId));
  }
}

function busy(message: string): CodedError {
  return new CodedError('DEBUG_RUNS_BUSY', { message });
}
