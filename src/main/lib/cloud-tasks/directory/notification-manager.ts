import * as z from 'zod';
import { SESSION_NOTIFICATION } from '#shared/cloud-sessions/protocol.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { EventBus } from '../connection/event-bus.ts';
import { type ConnectionState, type Payload, WsClient } from '../connection/ws-client.ts';

const filled = z.string().regex(/\S/);
/** A field that is dropped if it does not have the expected form. */
const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.optional().catch(undefined as never);
const text = optional(z.string());
const id = optional(filled);
const given = optional(z.string().min(1));

const sandboxStatusSchema = z.enum(['starting', 'running', 'paused', 'stopped', 'error']);

/** Reads a sandbox's status, which services send under several names. */
const sandboxSchema = z
  .looseObject({ sessionId: z.string().min(1) })
  .transform(({ status, sandboxStatus, sandbox_status: older, ...fields }) => ({
    ...fields,
    status: status ?? sandboxStatus ?? older,
  }))
  .pipe(
    z.object({
      sessionId: z.string(),
      status: sandboxStatusSchema,
      sandboxId: given,
      ts: optional(z.number()),
      detail: text,
    }),
  );

/** What the service announces, by method. An announcement without the expected form is dropped. */
const notificationSchemas = {
  [SESSION_NOTIFICATION.feedChanged]: z.object({
    reason: text,
    industry: text,
    region: text,
    sessionProjectId: text,
    sessionId: text,
    schedulerTaskId: text,
  }),
  [SESSION_NOTIFICATION.name]: z.object({ sessionId: filled, name: z.string() }),
  [SESSION_NOTIFICATION.status]: z.object({
    sessionId: filled,
    sessionStatus: filled,
    statusInfo: text,
    deviceId: id,
  }),
  [SESSION_NOTIFICATION.message]: z.object({
    sessionId: filled,
    unreadCount: optional(z.int().nonnegative()),
  }),
  session_owner_changed: z.object({
    sessionId: filled,
    revision: filled,
    industry: z.string(),
    ownerType: z.enum(['user', 'personal_assistant']),
  }),
  desktop_session_list_changed: z.object({
    notificationId: filled,
    deviceId: filled,
    changeType: filled,
    occurredAt: filled,
    sessionId: id,
  }),
  project_changed: z.object({
    industry: z.string(),
    reason: z.string(),
    projectIds: z.array(z.string()),
    sessionId: id,
  }),
  sandbox_status: sandboxSchema,
  im_connection_status_changed: z.object({
    connectionId: z.string().min(1),
    eventId: z.string().min(1),
    ts: z.number(),
    conversationId: given,
    sessionId: given,
    runtimeStatus: given,
    reason: given,
  }),
};

export type NotificationEvents = {
  [Method in keyof typeof notificationSchemas]: z.infer<(typeof notificationSchemas)[Method]>;
} & {
  /** The connection is open. What was announced before is unknown. */
  connected: undefined;
  disconnected: undefined;
};

type Method = keyof typeof notificationSchemas;

export type NotificationManagerOptions = Pick<
  ConstructorParameters<typeof WsClient>[0],
  'connect' | 'isFinal' | 'reconnect' | 'heartbeat'
> & { log: CategoryLogger };

/** Receives what the session service announces to an account. */
export class NotificationManager {
  readonly #events: EventBus<NotificationEvents>;
  readonly #client: WsClient;
  readonly #log: CategoryLogger;

  constructor(options: NotificationManagerOptions) {
    const { log } = options;
    this.#log = log;
    this.#events = new EventBus(log);
    this.#client = new WsClient({
      ...options,
      onState: (state) =>
        this.#events.emit(state === 'connected' ? state : 'disconnected', undefined),
      onData: (payload) => this.receive(payload),
    });
  }

  get state(): ConnectionState {
    return this.#client.state;
  }

  get on(): EventBus<NotificationEvents>['on'] {
    return this.#events.on.bind(this.#events);
  }

  /** Connects, and again after each loss of the connection, until `disconnect`. */
  connect(): void {
    this.#client.connect().catch(() => {
      // The client has logged the failure and tries again.
    });
  }

  disconnect(): void {
    this.#client.disconnect();
  }

  receive({ method, params }: Payload): void {
    if (!isKnown(method)) {
      this.#log.debug(`[NotificationManager] Unknown method: ${String(method)}`);
      return;
    }
    const event = notificationSchemas[method].safeParse(params);
    if (event.success) this.#events.emit(method, event.data as never);
  }
}

function isKnown(method: unknown): method is Method {
  return typeof method === 'string' && Object.hasOwn(notificationSchemas, method);
}
