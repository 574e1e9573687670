import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { sendWithTokenRecovery, type TokenSource } from '#main/auth/api/api-session.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import type { OpenSocket } from '#main/lib/network/reconnecting-socket.ts';
import {
  type SessionItem,
  sessionItemSchema,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { validItems } from '#shared/valid-items.ts';
import { type CloudContext, getCloudContext } from './cloud-context.ts';
import { CloudTaskError } from './cloud-task-error.ts';
import type { SessionRef } from './session-target.ts';
import { SessionTransport } from './session-transport.ts';
import type { Payload, ReconnectOptions } from './ws-client.ts';

export interface SessionListQuery {
  /** Where the next page starts. */
  cursor?: string;
  offset?: number;
  limit?: number;
  count?: boolean;
  view_cloud?: boolean;
  /** The computers whose sessions are wanted. An empty list asks for none. */
  view_desktop_device_ids?: readonly string[];
}

export interface SessionViewOptions {
  past_days?: number;
  timezone?: string;
}

export interface SessionPage {
  items: SessionItem[];
  total?: number;
  nextCursor?: string;
  /** The computers whose sessions could not be listed. */
  unavailable_devices?: { device_id: string }[];
}

export interface EventsPage {
  events: Payload[];
  /** The cursor of the next page, or null at the end. */
  next_cursor: string | null;
}

interface ReadOptions {
  signal?: AbortSignal;
}

/** Reads the sessions of a source. */
export interface SessionApi {
  listSessions(
    query: SessionListQuery,
    options?: ReadOptions & { view?: SessionViewOptions },
  ): Promise<SessionPage>;
  getEvents(ref: SessionRef, options?: ReadOptions & { cursor?: string }): Promise<EventsPage>;
  getSession(ref: SessionRef, options?: ReadOptions): Promise<SessionItem>;
}

export interface RemoteReadMark {
  device_id: string;
  session_id: string;
  event_stream_id: string;
  revision: number;
}

export interface SessionTransports {
  chat: SessionTransport;
  session: SessionApi;
  /** Only for a source with sessions on the user's computers. */
  remoteUnread?: { markRead(mark: RemoteReadMark, options: ReadOptions): Promise<unknown> };
}

/** A service that keeps sessions. */
export interface SessionSource {
  readonly id: string;
  createTransports(log: CategoryLogger): SessionTransports;
}

/** Returns the parameters of a list request. An empty list of computers is sent as one empty id. */
export function buildSessionListQuery(
  query: SessionListQuery,
  view: SessionViewOptions = {},
): URLSearchParams {
  const { offset, limit, count, view_cloud, view_desktop_device_ids: deviceIds } = query;
  const { past_days, timezone } = view;
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries({
    past_days,
    timezone,
    offset,
    limit,
    view_cloud,
    count,
  }))
    if (value !== undefined) parameters.append(name, String(value));
  if (deviceIds && deviceIds.length > 1 && deviceIds.includes(''))
    throw new Error('An empty desktop device ID cannot be combined with other device IDs');
  const listed = deviceIds?.length === 0 ? [''] : (deviceIds ?? []);
  for (const id of listed) parameters.append('view_desktop_device_id', id);
  return parameters;
}

interface CloudSourceOptions {
  id: string;
  apiBaseUrl: string;
  /** The address of the chat socket. */
  wsUrl: string;
  /** The source serves only this scope. Its connection ends with it. */
  scope: CloudScope;
  context?: Pick<CloudContext, 'acquireCredential' | 'getScopeSnapshot' | 'subscribeContext'>;
  accounts?: TokenSource;
  reconnect?: ReconnectOptions;
  createSession?: ServiceClientOptions['createSession'];
}

/** Creates the source of the sessions that run in the cloud, for the signed-in identity. */
export function createCloudSessionSource(options: CloudSourceOptions): SessionSource {
  return {
    id: options.id,
    createTransports: (log) => ({
      chat: createChatTransport(options, log),
      session: createSessionApi(options),
    }),
  };
}

function createChatTransport(
  {
    wsUrl,
    scope,
    context = getCloudContext(),
    accounts = getAuthManagerV2(),
    reconnect,
  }: CloudSourceOptions,
  log: CategoryLogger,
): SessionTransport {
  const chat: SessionTransport = new SessionTransport({
    connect: (open) => openWithCredential(open, wsUrl, { scope, context, accounts }),
    isFinal: (error) => hasErrorCode(error, 'STALE_CONTEXT'),
    onDispose: context.subscribeContext((snapshot) => {
      if (!sameCloudScope(snapshot.scope, scope)) chat.disconnect();
    }),
    reconnect,
    log,
  });
  return chat;
}

/** Opens a socket of the session service for the signed-in identity. */
export async function openWithCredential(
  open: OpenSocket,
  address: string,
  {
    scope,
    context,
    accounts,
  }: {
    scope: CloudScope;
    context: Pick<CloudContext, 'acquireCredential'>;
    accounts: TokenSource;
  },
): ReturnType<OpenSocket> {
  const credential = await context.acquireCredential(scope);
  if (credential.kind !== 'ready')
    throw new CloudTaskError(credential.kind === 'error' ? credential.code : 'IDENTITY_NOT_READY');
  return sendWithTokenRecovery(accounts, credential.lease.token, (token) =>
    open(address, { Authorization: `Bearer ${token}` }),
  );
}

const listSchema = z.object({
  items: validItems(sessionItemSchema),
  total: z.int().nonnegative(),
  offset: z.int().nonnegative(),
});

/** Each event is checked when it is normalised. A schema would take most of the time in which a long session opens. */
const eventsSchema = z.object({
  events: z.array(z.custom<Payload>(isRecord)),
  next_cursor: z.string().nullable(),
});

/** Creates what reads sessions without a connection. */
export function createSessionApi({
  apiBaseUrl,
  scope,
  context = getCloudContext(),
  createSession,
}: Pick<CloudSourceOptions, 'apiBaseUrl' | 'scope' | 'context' | 'createSession'>): SessionApi {
  const client = createServiceClient({ baseUrl: apiBaseUrl, createSession });
  const assertCurrent = (): void => {
    if (!sameCloudScope(context.getScopeSnapshot().scope, scope))
      throw new CloudTaskError('STALE_CONTEXT');
  };
  const read = <Content>(
    path: string,
    schema: z.ZodType<Content>,
    { signal }: ReadOptions = {},
    query?: Record<string, string | undefined>,
  ): Promise<Content> =>
    client.call(
      { method: 'GET', path: SESSIONS_PATH + path, query, signal, assertCurrent },
      schema,
    );
  const pathOf = ({ sessionId }: SessionRef): string => `/${encodeURIComponent(sessionId)}`;
  return {
    async listSessions({ cursor, ...query }, options = {}) {
      const range = cursor === undefined ? query : { ...query, offset: Number(cursor) };
      const parameters = buildSessionListQuery(range, options.view);
      const { items, total, offset } = await read(`?${parameters}`, listSchema, options);
      const next = offset + items.length;
      const hasMore = items.length > 0 && next < total;
      return { items, total, ...(hasMore && { nextCursor: String(next) }) };
    },
    getEvents: (ref, { cursor, ...options } = {}) =>
      read(`${pathOf(ref)}/events`, eventsSchema, options, { cursor }),
    async getSession(ref, options) {
      const session = await read(pathOf(ref), sessionItemSchema, options);
      if (session.id !== ref.sessionId)
        throw new Error('Session API returned an invalid session record');
      return session;
    },
  };
}
