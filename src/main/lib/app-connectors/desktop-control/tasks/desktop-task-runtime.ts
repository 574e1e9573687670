import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { DesktopControlError } from '../desktop-control-error.ts';
import {
  type DesktopTask,
  type DesktopTaskEvent,
  type DesktopTaskView,
  isTerminal,
} from './desktop-task.ts';
import { appendTaskEvent } from './task-log.ts';

/** The part of a running turn by which a task recognises it. */
export interface TaskTurn {
  hostTurnId: string;
  requestSetId?: string;
  assistantMessageId: string;
  callerContext?: Record<string, unknown>;
}

/** What a turn is asked to do. */
export interface TaskRequest {
  prompt: string;
  userSelectedDirectories?: string[];
}

interface Deps {
  running: (sessionId: string) => TaskTurn | undefined;
  /** Returns the key of the current identity. */
  identity: () => string;
  /** Throws unless the session still exists. */
  session: (sessionId: string) => void;
  /** Returns what waits for the user in the session. */
  actions: (sessionId: string) => unknown[];
  /** Prepares a turn and returns the function that runs it to its end. */
  prepare: (
    sessionId: string,
    request: TaskRequest,
    taskId: string,
    ...extra: unknown[]
  ) => Promise<() => Promise<unknown>>;
  subscribe: (listener: (sessionId: string, event: AgentTurnEvent) => void) => Dispose;
}

interface PendingRequest {
  fingerprint: string;
  task: Promise<DesktopTask>;
}

const maxTasks = 64;
const truncatedAnswerLength = 200_000;

/** Keeps the tasks that other programs have started in this instance of the application. */
export class DesktopTaskRuntime {
  readonly #deps: Deps;
  readonly #unsubscribe: Dispose;
  readonly #tasks = new Map<string, DesktopTask>();
  /** The sessions in which a task is being started or runs. */
  readonly #reservations = new Set<string>();
  readonly #pendingRequests = new Map<string, PendingRequest>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#unsubscribe = deps.subscribe((sessionId, event) => this.#observe(sessionId, event));
  }

  dispose(): void {
    this.#unsubscribe();
    this.#tasks.clear();
    this.#reservations.clear();
    this.#pendingRequests.clear();
  }

  /** Keeps other tasks out of the session until the next one has ended. Throws if it is busy. */
  reserve(sessionId: string): void {
    if (this.#reservations.has(sessionId) || this.#deps.running(sessionId)) throw sessionBusy();
    this.#reservations.add(sessionId);
  }

  release(sessionId: string): void {
    this.#reservations.delete(sessionId);
  }

  /** Starts a task once, however often the request is repeated. Throws if the id stands for another request. */
  async startOnce(
    taskId: string,
    fingerprint: string,
    start: () => Promise<DesktopTask>,
  ): Promise<DesktopTask> {
    const known = this.#tasks.get(taskId);
    const pending = this.#pendingRequests.get(taskId);
    if (known || pending) {
      const isSame =
        (known ?? pending)!.fingerprint === fingerprint &&
        (!known || known.owner === this.#deps.identity());
      if (!isSame) throw requestIdConflict();
      return known ?? pending!.task;
    }
    // Otherwise each refused request would leave an empty session behind.
    this.#findReplaceable();
    const task = start();
    this.#pendingRequests.set(taskId, { fingerprint, task });
    try {
      return await task;
    } finally {
      this.#pendingRequests.delete(taskId);
    }
  }

  add(taskId: string, sessionId: string, owner: string): DesktopTask {
    if (this.#tasks.has(taskId)) throw requestIdConflict();
    const replaceable = this.#findReplaceable();
    if (replaceable) this.#tasks.delete(replaceable.task_id);
    const task: DesktopTask = {
      task_id: taskId,
      session_id: sessionId,
      owner,
      state: 'starting',
      created_at: new Date().toISOString(),
      sequence: 0,
      events: [],
      bytes: 0,
    };
    this.#tasks.set(taskId, task);
    return task;
  }

  /** Returns the task that a new one replaces, if there is no place left. Throws if all of them still run. */
  #findReplaceable(): DesktopTask | undefined {
    if (this.#tasks.size < maxTasks) return undefined;
    const oldest = Array.from(this.#tasks.values()).find(isTerminal);
    if (oldest) return oldest;
    throw new DesktopControlError('TASK_CAPACITY', 'Too many active desktop tasks');
  }

  append(task: DesktopTask, event: DesktopTaskEvent): void {
    appendTaskEvent(task, event);
  }

  /** Returns the session's running turn if it belongs to the task, and notes which one it is. */
  bind(task: DesktopTask): TaskTurn | undefined {
    const turn = this.#deps.running(task.session_id);
    if (!turn || (task.host_turn_id && task.host_turn_id !== turn.hostTurnId)) return undefined;
    const turnId = turn.requestSetId ?? turn.assistantMessageId;
    const belongs =
      turn.callerContext?.desktopTaskId === task.task_id ||
      task.turn_id === turnId ||
      task.host_turn_id === turn.hostTurnId;
    if (!belongs) return undefined;
    task.host_turn_id = turn.hostTurnId;
    task.turn_id ??= turnId;
    if (!isTerminal(task)) task.state = 'running';
    return turn;
  }

  /** Returns a task of the current identity. Throws for any other. */
  get(taskId: string): DesktopTask {
    const task = this.#tasks.get(taskId);
    if (!task || task.owner !== this.#deps.identity()) {
      const hint = 'use session history after restart';
      const message = `Task is not retained by this desktop instance; ${hint}`;
      throw new DesktopControlError('TASK_NOT_FOUND', message);
    }
    this.#deps.session(task.session_id);
    if (!this.bind(task) && !isTerminal(task) && !this.#reservations.has(task.session_id)) {
      task.state = 'unknown';
      const message = 'Read session history; no terminal event was observed';
      this.append(task, { type: 'task.observation_lost', message });
    }
    return task;
  }

  view(task: DesktopTask): DesktopTaskView {
    const terminal = isTerminal(task);
    const actions = !terminal && this.bind(task) ? this.#deps.actions(task.session_id) : [];
    const { state, answer, error, reported_error: reportedError } = task;
    return {
      task_id: task.task_id,
      session_id: task.session_id,
      turn_id: task.turn_id,
      status: actions.length > 0 ? 'waiting_for_input' : state,
      terminal,
      created_at: task.created_at,
      last_sequence: task.sequence,
      actions,
      ...(answer !== undefined && {
        answer,
        answer_is_final: state === 'completed',
        answer_may_be_truncated: answer.length >= truncatedAnswerLength,
      }),
      ...(error !== undefined && { error }),
      ...(reportedError !== undefined && { reported_error: reportedError }),
      retention: 'desktop_instance_bounded',
    };
  }

  /** Starts a task in a session that the caller has reserved, and releases the session when the turn has ended. */
  async prepareTask(
    sessionId: string,
    request: TaskRequest,
    taskId: string,
    owner: string,
    fingerprint: string,
    assertCurrent: () => void,
    extra: readonly unknown[] = [],
  ): Promise<DesktopTask> {
    try {
      assertCurrent();
      const start = await this.#deps.prepare(sessionId, request, taskId, ...extra);
      assertCurrent();
      this.#deps.session(sessionId);
      if (this.#deps.running(sessionId)) throw sessionBusy();
      const task = this.add(taskId, sessionId, owner);
      task.fingerprint = fingerprint;
      this.append(task, { type: 'task.accepted' });
      void this.#run(task, start);
      return task;
    } catch (error) {
      this.release(sessionId);
      throw error;
    }
  }

  async #run(task: DesktopTask, start: () => Promise<unknown>): Promise<void> {
    try {
      await start();
      if (!isTerminal(task)) {
        task.state = 'unknown';
        const message = 'Read desktop session history to reconcile';
        this.append(task, { type: 'task.ended_without_terminal_event', message });
      }
    } catch (error) {
      if (!isTerminal(task)) {
        task.state = 'failed';
        task.error = hasErrorCode(error, 'SESSION_BUSY')
          ? 'SESSION_BUSY'
          : 'Desktop task failed to start or execute';
        this.append(task, { type: 'turn.failed', error: task.error });
      }
    } finally {
      this.release(task.session_id);
    }
  }

  #observe(sessionId: string, event: AgentTurnEvent): void {
    for (const task of this.#tasks.values()) {
      if (task.session_id !== sessionId || isTerminal(task)) continue;
      if (!task.host_turn_id) this.bind(task);
      if (task.host_turn_id !== event.turnId) continue;
      applyTurnEvent(task, event);
      this.append(task, { ...event });
    }
  }
}

function applyTurnEvent(task: DesktopTask, event: AgentTurnEvent): void {
  if (event.type === 'turn.completed') {
    task.state = 'completed';
    task.answer = event.finalText.slice(0, truncatedAnswerLength);
  } else if (event.type === 'turn.failed') {
    task.state = 'failed';
    task.error = event.error.message;
    task.reported_error = event.error;
  } else if (event.type === 'turn.cancelled') {
    task.state = 'cancelled';
  } else if (event.type === 'assistant.segment-finalized') {
    // The latest complete text stands for the answer until the turn ends.
    task.answer = event.segment.text.slice(0, truncatedAnswerLength);
  }
}

function sessionBusy(): DesktopControlError {
  return new DesktopControlError('SESSION_BUSY', 'The desktop session became busy');
}

function requestIdConflict(): DesktopControlError {
  return new DesktopControlError('REQUEST_ID_CONFLICT', 'Request ID is already in use');
}
