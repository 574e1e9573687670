import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { DeviceGateway } from '#main/lib/device-sync/gateway/device-gateway.ts';
import { onGatewaySyncEvent } from '#main/lib/device-sync/gateway/push-dispatch.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  INBOX_PATH,
  INBOX_STREAM,
  inboxMessageSchema,
  type ProjectedMessage,
} from '#shared/notification-center/inbox.ts';
import { projectMessage } from './project-message.ts';

interface Deps {
  gateway: Pick<DeviceGateway, 'requestConnection' | 'onGatewayEvent'>;
  /** Replaces the signed-in account's session. */
  createSession?: ServiceClientOptions['createSession'];
  firstRetryMs?: number;
  log: CategoryLogger;
}

const longestRetryMs = 5 * 60_000;
/** One malformed message must not hide the others. */
const answerSchema = z.object({ messages: z.array(z.unknown()) });

/** Holds the messages that the service has sent to the inbox of the signed-in identity. */
export class NotificationCenter {
  readonly changed = new Emitter();
  readonly #deps: Deps;
  readonly #service;
  #messages: ProjectedMessage[] | undefined;
  #startedAt = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#service = createServiceClient({
      baseUrl: () => getOpenApiBaseUrl(),
      ...(deps.createSession && { createSession: deps.createSession }),
    });
  }

  /** Whether the messages are known. */
  get isReady(): boolean {
    return this.#messages !== undefined;
  }

  /** Returns the pinned messages, then the others, each newest first. */
  list(now = Date.now()): ProjectedMessage[] {
    const isPinned = ({ pinExpiresAt = 0 }: ProjectedMessage): boolean => pinExpiresAt > now;
    return (this.#messages ?? []).toSorted(
      (a, b) => Number(isPinned(b)) - Number(isPinned(a)) || b.deliveredAt - a.deliveredAt,
    );
  }

  /** Returns the unread messages that the user should see at once: new and pinned ones. */
  listPopups(now = Date.now()): ProjectedMessage[] {
    return this.list(now).filter(
      ({ readAt, deliveredAt, pinExpiresAt = 0 }) =>
        readAt === undefined && (pinExpiresAt > now || deliveredAt >= this.#startedAt),
    );
  }

  async markRead(ids: readonly string[]): Promise<void> {
    const json = { message_ids: ids };
    await this.#service.send({ method: 'POST', path: `${INBOX_PATH}/read`, json });
    const readAt = Date.now();
    this.#set(
      this.#messages?.map((message) =>
        ids.includes(message.id) ? { readAt, ...message } : message,
      ),
    );
  }

  /** Follows the inbox of the identity until disposed. */
  start(scope: LocalIdentityScope): Dispose {
    const { gateway, firstRetryMs: firstMs = 2000, log } = this.#deps;
    const ending = new AbortController();
    const { signal } = ending;
    this.#startedAt = Date.now();
    let isStale = false;
    let isReading = false;
    let waiting = new AbortController();
    const refresh = async (): Promise<void> => {
      isStale = true;
      // A new message, or a new connection, is a reason to try again at once.
      waiting.abort();
      if (isReading) return;
      isReading = true;
      for (let failures = 0; isStale && !signal.aborted;) {
        isStale = false;
        waiting = new AbortController();
        try {
          const messages = await runWithChatIdentityScope(scope, () => this.#read(signal));
          if (!signal.aborted) this.#set(messages);
          failures = 0;
        } catch (error) {
          if (signal.aborted) break;
          log.warn('Failed to read the inbox', { error: errorMessage(error) });
          isStale = true;
          const wait = backoffDelay(failures++, { firstMs, maxMs: longestRetryMs });
          await delay(wait, AbortSignal.any([signal, waiting.signal])).catch(() => {});
        }
      }
      isReading = false;
    };
    const stops = [
      onGatewaySyncEvent(INBOX_STREAM, { listener: () => void refresh() }),
      // Messages may have come while there was no connection.
      gateway.onGatewayEvent(({ kind }) => {
        if (kind === 'registered') void refresh();
      }),
      gateway.requestConnection(),
    ];
    void refresh();
    return () => {
      ending.abort();
      disposeAll(stops);
      this.#set(undefined);
    };
  }

  async #read(signal: AbortSignal): Promise<ProjectedMessage[]> {
    const request = { method: 'GET', path: INBOX_PATH, signal };
    const { messages } = await this.#service.call(request, answerSchema);
    return messages.flatMap((message) => {
      const { data } = inboxMessageSchema.safeParse(message);
      return (data && projectMessage(data)) ?? [];
    });
  }

  #set(messages: ProjectedMessage[] | undefined): void {
    this.#messages = messages;
    this.changed.emit();
  }
}
