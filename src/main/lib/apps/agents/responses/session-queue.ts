import { Emitter } from '#shared/async/emitter.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** A session of an application's agent. */
export interface AgentSessionKey {
  readonly appId: string;
  readonly appSessionId: string;
}

export interface QueueState {
  /** Rises with each change. */
  readonly revision: number;
  readonly activeResponseId?: string;
  readonly paused: boolean;
  readonly pauseReason?: string;
  /** The responses that wait, in their order. */
  readonly waiting: readonly string[];
}

interface Queue {
  readonly session: AgentSessionKey;
  revision: number;
  activeResponseId?: string;
  pauseReason?: string;
  waiting: string[];
  /** The responses that may not start, with the token of whoever holds them. */
  readonly holds: Map<string, string>;
}

/** Leaves the user's own turns room beside those of an application, whose other sessions wait. */
const maxActivePerApp = 4;
/** Takes the place of the token until somebody holds the response. */
const untaken = '';

interface Deps {
  /** Starts a response whose turn has come. */
  readonly run: (session: AgentSessionKey, responseId: string) => void;
  /** Keeps why a session is paused, or that it no longer is. */
  readonly savePause: (session: AgentSessionKey, reason: string | undefined) => void;
}

/**
 * Lets the responses of each session run one after another, and those of a few sessions of an application at the same
 * time. The rows of the database say which ones wait.
 */
export class SessionQueue {
  readonly #deps: Deps;
  readonly #queues = new Map<string, Queue>();
  /** The queues that have a running response. */
  readonly #active = new Set<Queue>();
  readonly #changes = new Emitter<AgentSessionKey>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Adds a response, which starts at once if nothing else waits or runs and the application has a place left. Set
   * `isHeld` if it must first wait for somebody who holds and then releases it.
   */
  add(session: AgentSessionKey, responseId: string, isHeld = false): void {
    const queue = this.#open(session);
    queue.waiting.push(responseId);
    if (isHeld) queue.holds.set(responseId, untaken);
    this.#changed(queue);
    this.#advance(queue);
  }

  /** Adds a response that is already running. */
  resumeActive(session: AgentSessionKey, responseId: string): void {
    const queue = this.#open(session);
    queue.activeResponseId = responseId;
    this.#active.add(queue);
    this.#changed(queue);
  }

  /** Removes a response that has ended or will never start, and lets the next one run. */
  finish(session: AgentSessionKey, responseId: string): void {
    const queue = this.#open(session);
    queue.waiting = queue.waiting.filter((id) => id !== responseId);
    queue.holds.delete(responseId);
    if (queue.activeResponseId === responseId) {
      delete queue.activeResponseId;
      this.#active.delete(queue);
    }
    this.#changed(queue);
    // The sessions that wait for a place come before the next response of this one.
    this.#queues.delete(keyOf(session));
    this.#queues.set(keyOf(session), queue);
    for (const other of this.#queues.values()) {
      if (other.session.appId === session.appId) this.#advance(other);
    }
  }

  getQueueState(session: AgentSessionKey): QueueState {
    const { revision, activeResponseId, pauseReason, waiting } = this.#open(session);
    return {
      revision,
      ...(activeResponseId !== undefined && { activeResponseId }),
      paused: pauseReason !== undefined,
      ...(pauseReason !== undefined && { pauseReason }),
      waiting: [...waiting],
    };
  }

  /** Returns how many responses of an application wait in all its sessions. */
  countWaiting(appId: string): number {
    const queues = [...this.#queues.values()].filter(({ session }) => session.appId === appId);
    return queues.reduce((count, { waiting }) => count + waiting.length, 0);
  }

  /** Keeps a waiting response, and those behind it, from starting. Returns false if it no longer waits. */
  holdQueuedResponse(session: AgentSessionKey, responseId: string, token: string): boolean {
    const queue = this.#open(session);
    const holder = queue.holds.get(responseId) ?? untaken;
    const isFree = holder === untaken || holder === token;
    if (!queue.waiting.includes(responseId) || !isFree) return false;
    queue.holds.set(responseId, token);
    return true;
  }

  isHeld(session: AgentSessionKey, responseId: string): boolean {
    return this.#open(session).holds.has(responseId);
  }

  releaseQueuedResponse(session: AgentSessionKey, responseId: string, token: string): void {
    const queue = this.#open(session);
    if (queue.holds.get(responseId) !== token) return;
    queue.holds.delete(responseId);
    this.#changed(queue);
    this.#advance(queue);
  }

  /** Brings the given responses into a new order among the places that they have. */
  reorderQueue(
    session: AgentSessionKey,
    responseIds: readonly string[],
    expectedQueueRevision: number,
  ): boolean {
    const queue = this.#open(session);
    const areWaiting = responseIds.every((id) => queue.waiting.includes(id));
    if (queue.revision !== expectedQueueRevision || !areWaiting) return false;
    const next = responseIds.values();
    queue.waiting = queue.waiting.map((id) => (responseIds.includes(id) ? next.next().value! : id));
    this.#changed(queue);
    return true;
  }

  /** Starts a waiting response before the others. Returns false if it does not wait or another one runs. */
  sendQueuedNow(session: AgentSessionKey, responseId: string): boolean {
    const queue = this.#open(session);
    const canStart = queue.waiting.includes(responseId) && !queue.holds.has(responseId);
    if (queue.activeResponseId !== undefined || !canStart) return false;
    this.#start(queue, responseId);
    return true;
  }

  /** Lets no waiting response start, also after a restart, until the queue is resumed. */
  pause(session: AgentSessionKey, reason: string): void {
    const queue = this.#open(session);
    this.#deps.savePause(session, reason);
    queue.pauseReason = reason;
    this.#changed(queue);
  }

  resume(session: AgentSessionKey): void {
    const queue = this.#open(session);
    this.#deps.savePause(session, undefined);
    delete queue.pauseReason;
    this.#changed(queue);
    this.#advance(queue);
  }

  notifyQueueChanged(session: AgentSessionKey): void {
    this.#changed(this.#open(session));
  }

  subscribe(session: AgentSessionKey, listener: () => void): Dispose {
    return this.#changes.on((changed) => {
      if (isSameAgentSession(changed, session)) listener();
    });
  }

  /** Forgets everything without starting anything. */
  reset(): void {
    this.#queues.clear();
    this.#active.clear();
  }

  #open(session: AgentSessionKey): Queue {
    const key = keyOf(session);
    const known = this.#queues.get(key);
    if (known) return known;
    const queue: Queue = { session, revision: 0, waiting: [], holds: new Map() };
    this.#queues.set(key, queue);
    return queue;
  }

  #changed(queue: Queue): void {
    queue.revision += 1;
    this.#changes.emit(queue.session);
  }

  #advance(queue: Queue): void {
    const [next] = queue.waiting;
    const isBlocked = queue.activeResponseId !== undefined || queue.pauseReason !== undefined;
    if (next === undefined || isBlocked || queue.holds.has(next)) return;
    if (this.#countActive(queue.session.appId) < maxActivePerApp) this.#start(queue, next);
  }

  #countActive(appId: string): number {
    return [...this.#active].filter(({ session }) => session.appId === appId).length;
  }

  #start(queue: Queue, responseId: string): void {
    queue.waiting = queue.waiting.filter((id) => id !== responseId);
    queue.activeResponseId = responseId;
    this.#active.add(queue);
    this.#changed(queue);
    this.#deps.run(queue.session, responseId);
  }
}

export function isSameAgentSession(a: AgentSessionKey, b: AgentSessionKey): boolean {
  return a.appId === b.appId && a.appSessionId === b.appSessionId;
}

function keyOf({ appId, appSessionId }: AgentSessionKey): string {
  return JSON.stringify([appId, appSessionId]);
}
