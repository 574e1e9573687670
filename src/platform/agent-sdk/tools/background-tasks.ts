import { randomUUID } from 'node:crypto';
import { errorMessage } from '#shared/errors.ts';
import type { OutputStore } from '../session/output-store.ts';
import { BoundedText } from './bounded-text.ts';

export interface BackgroundTask {
  id: string;
  toolUseId: string;
  command: string;
  status: 'running' | 'completed' | 'failed' | 'stopped';
  exitCode: number | null;
  signal?: string;
  output: BoundedText;
  /** Set if the host tells the agent of the task's end, so that the session need not. */
  report?: (task: BackgroundTask) => void;
  /** The number of tool calls that are waiting for the end, and so learn of it anyway. */
  waiters: number;
  outputFile?: string;
  /** Resolves when the task has ended, whatever the outcome. */
  ended: Promise<void>;
}

type Work = (
  signal: AbortSignal,
  onOutput: (text: string) => void,
) => Promise<{ exitCode: number | null; signal?: string }>;

interface Entry {
  task: BackgroundTask;
  abort: AbortController;
  /** Tells the agent of the task's end. */
  owner: BackgroundTasks;
  isReported: boolean;
}

/** Tracks the commands that run in the background, also across turns. */
export class BackgroundTasks {
  readonly #tasks = new Map<string, Entry>();
  readonly #outputs: OutputStore;
  readonly #onStart: (task: BackgroundTask) => void;
  readonly #onEnd: (task: BackgroundTask) => void;
  isDetached = false;

  constructor(options: {
    outputs: OutputStore;
    onStart: (task: BackgroundTask) => void;
    onEnd: (task: BackgroundTask) => void;
  }) {
    this.#outputs = options.outputs;
    this.#onStart = options.onStart;
    this.#onEnd = options.onEnd;
  }

  start(toolUseId: string, command: string, work: Work): BackgroundTask {
    const abort = new AbortController();
    const task: BackgroundTask = {
      id: randomUUID().slice(0, 8),
      toolUseId,
      command,
      status: 'running',
      exitCode: null,
      waiters: 0,
      output: new BoundedText(),
      ended: Promise.resolve(),
    };
    const entry = { task, abort, owner: this, isReported: false };
    this.#tasks.set(task.id, entry);
    this.#onStart(task);
    task.ended = this.#follow(entry, work);
    return task;
  }

  /** Lets the tasks go on without their session. Their ends are reported by the session that takes them over. */
  detach(): this {
    this.isDetached = true;
    return this;
  }

  /** Continues the tasks of a session that has closed. */
  takeOver(detached: BackgroundTasks): void {
    for (const [id, entry] of detached.#tasks) {
      this.#tasks.set(id, entry);
      entry.owner = this;
      if (entry.isReported) continue;
      this.#onStart(entry.task);
      if (entry.task.status !== 'running') void this.#report(entry);
    }
    detached.#tasks.clear();
  }

  get(id: string): BackgroundTask | undefined {
    return this.#tasks.get(id)?.task;
  }

  async stop(id: string): Promise<void> {
    const entry = this.#tasks.get(id);
    entry?.abort.abort();
    await entry?.task.ended;
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#tasks.keys()].map((id) => this.stop(id)));
  }

  async #follow(entry: Entry, work: Work): Promise<void> {
    const { task, abort } = entry;
    try {
      const result = await work(abort.signal, (text) => task.output.add(text));
      task.exitCode = result.exitCode;
      task.signal = result.signal;
      task.status = task.exitCode === 0 ? 'completed' : 'failed';
    } catch (error) {
      task.output.add(errorMessage(error));
      task.status = 'failed';
    }
    if (abort.signal.aborted) task.status = 'stopped';
    if (!entry.owner.isDetached) await entry.owner.#report(entry);
    if (task.status !== 'stopped' && task.waiters === 0) task.report?.(task);
  }

  async #report(entry: Entry): Promise<void> {
    const { task } = entry;
    entry.isReported = true;
    try {
      task.outputFile = await this.#outputs.save(`task-${task.id}`, '.txt', String(task.output));
    } catch (error) {
      task.output.add(`\nThe output could not be stored: ${errorMessage(error)}`);
    }
    this.#onEnd(task);
  }
}
