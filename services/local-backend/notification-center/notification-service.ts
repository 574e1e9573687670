import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import {
  FRAME_TYPES,
  NOTIFICATION_EVENTS,
  NOTIFICATION_POLL_PATH,
} from '#shared/account/server-notifications.ts';
import { delay, linkedAbort } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';

export const pushedEventSchema = z.looseObject({ event_type: z.string() });

interface QueuedFrame {
  cursor: string;
  frame: string;
}

const holdMs = 25_000;
/** Bounds the queue of a session whose application never comes back. */
const maxQueuedFrames = 100;

/** Delivers events to the applications of a user by long polling. Undelivered ones are lost at a restart. */
export class NotificationService {
  readonly #accounts: Accounts;
  readonly #queues = new Map<string, QueuedFrame[]>();
  readonly #forceLogoutTasks = new Map<string, object>();
  readonly #queued = new Emitter<string>();

  constructor({ accounts }: { accounts: Accounts }) {
    this.#accounts = accounts;
  }

  get routes(): Route[] {
    const accounts = this.#accounts;
    return [
      accounts.route('GET', NOTIFICATION_POLL_PATH, ({ sessionId }, call) =>
        this.#poll(sessionId, call),
      ),
      accounts.route('GET', '/api/v1/adapter/user/force-logout-task', ({ sessionId }) =>
        json({ data: { task: this.#forceLogoutTasks.get(sessionId) ?? null } }),
      ),
    ];
  }

  /** Queues the event for each session that the user has now. */
  push(userId: string, event: z.infer<typeof pushedEventSchema>): void {
    const changed_at = new Date().toISOString();
    const frame = JSON.stringify({ type: FRAME_TYPES.event, changed_at, ...event });
    for (const sessionId of this.#accounts.sessionsOf(userId)) {
      const queue = [...(this.#queues.get(sessionId) ?? []), { cursor: randomUUID(), frame }];
      this.#queues.set(sessionId, queue.slice(-maxQueuedFrames));
      this.#queued.emit(sessionId);
    }
  }

  /** Orders the user's applications to sign out and to show the prompt. */
  forceLogout(userId: string, prompt: string): void {
    const task = { task_id: randomUUID(), prompt };
    for (const id of this.#accounts.sessionsOf(userId)) this.#forceLogoutTasks.set(id, task);
    this.push(userId, { event_type: NOTIFICATION_EVENTS.forceLogout });
  }

  /** Drops the frames up to the cursor, then returns the others or waits for some. */
  async #poll(sessionId: string, { url, signal }: Call): Promise<Reply> {
    const acknowledged = url.searchParams.get('cursor') ?? '';
    const queue = () => this.#queues.get(sessionId) ?? [];
    queue().splice(0, queue().findIndex(({ cursor }) => cursor === acknowledged) + 1);
    if (queue().length === 0) {
      const waiting = linkedAbort(signal);
      const unsubscribe = this.#queued.on((id) => id === sessionId && waiting.abort());
      await delay(holdMs, waiting.signal).catch(() => {});
      unsubscribe();
    }
    const cursor = queue().at(-1)?.cursor ?? acknowledged;
    return json({ cursor, frames: queue().map(({ frame }) => frame) });
  }
}
