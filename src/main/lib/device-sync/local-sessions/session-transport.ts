import { LocalSessionError } from '#main/lib/data/session-history/local-session-error.ts';
import type { SessionItem } from '#shared/cloud-sessions/protocol.ts';
import type { SdkSession, SessionState } from '../session-sdk/api.ts';

export interface LocalSessionQuery {
  cursor?: string;
  limit?: number;
  name?: string;
  status?: SessionState;
}

/** Reads the sessions of this computer. */
export interface LocalSessionSource {
  list(query: LocalSessionQuery): Promise<{ items: SdkSession[]; nextCursor?: string }>;
  get(sessionId: string): Promise<SdkSession>;
  /** Runs `step` when the reads that have begun are over. Throws if what they read is stale. */
  read<Result>(step: () => Result): Promise<Result>;
}

/** Names the computer whose sessions are wanted. */
interface SessionAddress {
  deviceId: string;
}

export interface LocalSessionTransport {
  listSessions(
    query: object,
    address: SessionAddress,
  ): Promise<{ items: SessionItem[]; nextCursor?: string }>;
  getSession(request: { sessionId: string }, address: SessionAddress): Promise<SessionItem>;
}

const queryFields = ['cursor', 'limit', 'name', 'status'];

/** Answers for this computer as the session service does for the user's other ones. */
export function createLocalSessionTransport(
  source: LocalSessionSource,
  getDeviceId: () => string | undefined,
): LocalSessionTransport {
  const read = async <Result>(
    { deviceId }: SessionAddress,
    work: () => Promise<Result>,
  ): Promise<Result> => {
    const assertLocal = (): void => {
      if (deviceId !== getDeviceId()) throw new LocalSessionError('SCOPE_STALE');
    };
    assertLocal();
    const result = await work();
    await source.read(() => {});
    assertLocal();
    return result;
  };
  return {
    listSessions: (query, address) =>
      read(address, async () => {
        const { items, ...page } = await source.list(parseQuery(query));
        return { ...page, items: items.map((item) => toSessionItem(item, address.deviceId)) };
      }),
    getSession: ({ sessionId }, address) =>
      read(address, async () => toSessionItem(await source.get(sessionId), address.deviceId)),
  };
}

function parseQuery(query: object): LocalSessionQuery {
  const fields = Object.fromEntries(
    Object.entries(query).filter(([, value]) => value !== undefined && value !== null),
  );
  if (Object.keys(fields).some((name) => !queryFields.includes(name)))
    throw new LocalSessionError('UNSUPPORTED');
  if ('cursor' in fields && typeof fields.cursor !== 'string')
    throw new LocalSessionError('INVALID_ARGUMENT');
  return fields;
}

function toSessionItem(session: SdkSession, deviceId: string): SessionItem {
  return {
    id: session.sessionId,
    name: session.title ?? '',
    session_status: session.runtimeState,
    agent_id: session.agentId,
    pinned: session.pinned,
    unread_count: session.unread ? 1 : 0,
    created_at: session.createdAt,
    updated_at: session.updatedAt,
    extra_data: {
      execute_env: 'desktop_local',
      desktop_device_id: deviceId,
      desktop_event_stream_id: session.eventStreamId,
    },
  };
}
