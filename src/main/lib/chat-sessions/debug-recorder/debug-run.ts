import { appendFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { DebugEvent, DebugRunManifest } from '#shared/chat-session/agent-loop-debug.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { FinalRunStatus } from './observer.ts';
import { eventsFileName, manifestFileName } from './run-files.ts';
import { type Attributes, compactAttributes } from './summaries.ts';

const flushIntervalMs = 250;

interface Deps {
  directory: string;
  now: () => number;
  log: CategoryLogger;
}

/** Buffers the events of one turn and writes them in order. A failed write never affects the turn. */
export class DebugRun {
  readonly manifest: DebugRunManifest;
  readonly #deps: Deps;
  readonly #pendingLines: string[] = [];
  #timer: NodeJS.Timeout | undefined;
  #writes = Promise.resolve();

  constructor(manifest: DebugRunManifest, deps: Deps) {
    this.manifest = manifest;
    this.#deps = deps;
  }

  get isRunning(): boolean {
    return this.manifest.status === 'running';
  }

  record(source: DebugEvent['source'], name: string, data: Attributes = {}, status?: string): void {
    const at = new Date(this.#deps.now()).toISOString();
    const event = { at, source, name, phase: 'observed', status, data: compactAttributes(data) };
    this.#pendingLines.push(`${JSON.stringify(event)}\n`);
    this.manifest.eventCount += 1;
    this.#timer ??= setTimeout(() => void this.flush(), flushIntervalMs).unref();
  }

  finishState(status: FinalRunStatus): void {
    if (!this.isRunning) return;
    const endedAt = this.#deps.now();
    const durationMs = Math.max(0, endedAt - Date.parse(this.manifest.startedAt));
    this.record('executor', `turn.${status}`, { durationMs }, status);
    Object.assign(this.manifest, { status, durationMs, endedAt: new Date(endedAt).toISOString() });
    void this.flush();
  }

  /** Resolves when everything recorded so far is on disk. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const lines = this.#pendingLines.splice(0).join('');
    if (lines === '') return this.#writes;
    const manifest = JSON.stringify(this.manifest, null, 2);
    this.#writes = this.#writes.then(() => this.#write(lines, manifest));
    return this.#writes;
  }

  async #write(lines: string, manifest: string): Promise<void> {
    const { directory, log } = this.#deps;
    try {
      await mkdir(directory, { recursive: true, mode: 0o700 });
      await appendFile(path.join(directory, eventsFileName), lines, { mode: 0o600 });
      await writeFileAtomic(path.join(directory, manifestFileName), manifest);
    } catch (error) {
      log.warn('Failed to write an AgentLoop debug run', { error: errorMessage(error) });
    }
  }
}
