import * as z from 'zod';
import { type OpenApi, withAccessToken } from '#main/auth/api/open-api.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { NOTIFICATION_POLL_PATH } from '#shared/account/server-notifications.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type NotificationEvent,
  parseChangedAtMs,
  parseNotificationEvent,
  parsePollError,
} from './frames.ts';
import { notificationStrategies, type StrategyContext } from './strategies.ts';

interface NotificationChannelDeps {
  manager: AuthManager;
  api: OpenApi;
  context: StrategyContext;
  /** The first wait after a failure. It doubles with each further one. */
  firstRetryDelayMs?: number;
}

const pollSchema = z.object({ cursor: z.string(), frames: z.array(z.string()) });

/** The server holds a poll for less than this. */
const pollTimeoutMs = 45_000;
const maxRetryDelayMs = 5 * 60_000;
/** Keeps a server that does not hold polls from being called in a tight loop. */
const minEmptyPollMs = 1000;

/** Receives the server's notifications by long polling while somebody is signed in, and acts on each. */
export class NotificationChannel {
  readonly #deps: NotificationChannelDeps;
  #connection: { generation: number; controller: AbortController } | undefined;
  /** The latest unfinished event of each kind. An earlier one is not retried once a later one is here. */
  readonly #latest = new Map<string, NotificationEvent>();

  constructor(deps: NotificationChannelDeps) {
    this.#deps = deps;
  }

  start(): Dispose {
    const unsubscribe = this.#deps.manager.onAuthReadinessChanged(() => this.#followSession());
    this.#followSession();
    return () => {
      unsubscribe();
      this.#disconnect();
    };
  }

  #followSession(): void {
    const { manager } = this.#deps;
    const generation = manager.getAuthSessionGeneration();
    if (manager.isAuthenticated() && this.#connection?.generation === generation) return;
    this.#disconnect();
    if (!manager.isAuthenticated()) return;
    const controller = new AbortController();
    this.#connection = { generation, controller };
    void this.#receive(controller.signal);
  }

  #disconnect(): void {
    this.#connection?.controller.abort();
    this.#connection = undefined;
    this.#latest.clear();
  }

  async #receive(signal: AbortSignal): Promise<void> {
    const { logger } = this.#deps.context;
    let cursor = '';
    let failures = 0;
    while (!signal.aborted) {
      try {
        const startedAt = Date.now();
        const poll = await this.#poll(cursor, signal);
        cursor = poll.cursor;
        for (const frame of poll.frames) this.#dispatch(frame, signal);
        const refusal = poll.frames.map(parsePollError).find((error) => error !== null);
        if (refusal?.retryable) throw new Error(refusal.code);
        if (refusal) return logger.warn('The server closed the notification channel', refusal);
        failures = 0;
        if (poll.frames.length === 0) await delay(startedAt + minEmptyPollMs - Date.now(), signal);
      } catch (error) {
        if (signal.aborted) return;
        if (failures === 0) logger.warn('Failed to poll for notifications', describe(error));
        await this.#backOff(failures++, signal);
      }
    }
  }

  /** The cursor acknowledges the frames of the previous poll. */
  async #poll(cursor: string, signal: AbortSignal) {
    const { manager, api } = this.#deps;
    const path = `${NOTIFICATION_POLL_PATH}?cursor=${encodeURIComponent(cursor)}`;
    const request = { operation: 'notifications.poll', method: 'GET', timeoutMs: pollTimeoutMs };
    const body = await withAccessToken(manager.admissionTokens, (token) =>
      api.openApiJsonRequest({ ...request, path, token, signal }),
    );
    return pollSchema.parse(body);
  }

  #dispatch(frame: string, signal: AbortSignal): void {
    const event = parseNotificationEvent(frame);
    if (!event || signal.aborted) return;
    const key = JSON.stringify([event.event_type, event.param, event.sync_mode]);
    const pending = this.#latest.get(key);
    if (pending && isBefore(event, pending)) return;
    this.#latest.set(key, event);
    void this.#deliver(key, event, signal);
  }

  async #deliver(key: string, event: NotificationEvent, signal: AbortSignal): Promise<void> {
    const { context } = this.#deps;
    const strategy = notificationStrategies.get(event.event_type);
    const isWanted = (): boolean => this.#latest.get(key) === event;
    if (event.spread_window_ms) await wait(Math.random() * event.spread_window_ms, signal);
    for (let failures = 0; strategy && isWanted(); failures += 1) {
      const result = await strategy.handle(context, event).catch((error: unknown) => {
        context.logger.warn('Failed to handle a notification', describe(error));
      });
      if (result === 'success') break;
      await this.#backOff(failures, signal);
    }
    if (isWanted()) this.#latest.delete(key);
  }

  #backOff(failures: number, signal: AbortSignal): Promise<void> {
    const { firstRetryDelayMs: firstMs = 1000 } = this.#deps;
    return wait(backoffDelay(failures, { firstMs, maxMs: maxRetryDelayMs }), signal);
  }
}

/** Resolves after the time, or as soon as the signal aborts. */
function wait(milliseconds: number, signal: AbortSignal): Promise<void> {
  return delay(milliseconds, signal).catch(() => {});
}

function isBefore(event: NotificationEvent, other: NotificationEvent): boolean {
  const [time, otherTime] = [
    parseChangedAtMs(event.changed_at),
    parseChangedAtMs(other.changed_at),
  ];
  return time !== null && otherTime !== null && time < otherTime;
}

function describe(error: unknown): object {
  return { error: errorMessage(error) };
}
