import { randomUUID } from 'node:crypto';
import {
  type EventsPage,
  type JoinAnswer,
  type PromptBlock,
  type PromptReceipt,
  SESSION_METHOD,
  type SessionItem,
  sessionStatusSchema,
} from '#shared/cloud-sessions/protocol.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { SessionError } from '../sessions/session-service.ts';
import { DeviceRequestError } from './device-connection.ts';
import type { DeviceService } from './device-service.ts';
import type { DeviceSession } from './device-sessions.ts';

interface Position {
  afterSeqId: number;
  eventStreamId?: string;
}

/** Serves the tasks of the user's computers in the form of those that run in the background. */
export class ComputerTasks {
  readonly #devices: DeviceService;

  constructor(devices: DeviceService) {
    this.#devices = devices;
  }

  /** Calls the listener when the record of one of the identity's sessions has changed. */
  onListChanged(identityId: string, listener: (sessionId: string) => void): Dispose {
    return this.#devices.sessions.changed.on((change) => {
      if (change.identityId === identityId && change.hasNewRecord) listener(change.sessionId!);
    });
  }

  list(identityId: string, deviceIds: readonly string[]): SessionItem[] {
    return this.#devices.sessions
      .list(identityId)
      .filter(({ deviceId, record }) => deviceIds.includes(deviceId) && !record.archived)
      .map((session) => this.#toItem(identityId, session));
  }

  has(identityId: string, sessionId: string | undefined): boolean {
    return this.#devices.sessions.find(identityId, sessionId ?? '') !== undefined;
  }

  /** Throws `SESSION_NOT_FOUND` for an archived task too, which no list has. */
  get(identityId: string, sessionId: string | undefined): SessionItem {
    const session = this.#require(identityId, sessionId);
    if (session.record.archived) throw new SessionError('SESSION_NOT_FOUND');
    return this.#toItem(identityId, session);
  }

  /** Lists the tasks of a computer that have a result which the user has not seen. */
  listUnread(identityId: string, computerId: string): object[] {
    return this.#devices.sessions.list(identityId).flatMap(({ deviceId, record }) => {
      if (deviceId !== computerId || !record.unread) return [];
      const { sessionId, eventStreamId, lastEventSeq } = record;
      return {
        device_id: deviceId,
        session_id: sessionId,
        unread_count: 1,
        event_stream_id: eventStreamId,
        revision: lastEventSeq,
        last_event_seq: lastEventSeq,
      };
    });
  }

  /** Has the computer mark the task as read. */
  async markRead(identityId: string, sessionId: string): Promise<void> {
    const { lastEventSeq: afterSeq } = this.#require(identityId, sessionId).record;
    // It does so whenever another device reads the log.
    await translateErrors(() =>
      this.#devices.sessions.readPage(identityId, sessionId, { afterSeq }),
    );
  }

  /** Returns the events after a position. Long texts come as one event. */
  async readEvents(identityId: string, id: string, afterSeq: number): Promise<EventsPage> {
    return translateErrors(async () => {
      const page = await this.#devices.sessions.readPage(identityId, id, { afterSeq });
      return { events: page.events, next_cursor: page.hasMore ? String(page.nextSeq) : null };
    });
  }

  /** Describes the log of a session for a client that is about to follow it. */
  describe(identityId: string, sessionId: string, { afterSeqId, ...known }: Position): JoinAnswer {
    const session = this.#require(identityId, sessionId);
    const eventStreamId = this.#devices.sessions.nameLog(identityId, sessionId);
    const isSameLog = (known.eventStreamId ?? eventStreamId) === eventStreamId;
    const isOnline = this.#isOnline(identityId, session);
    return {
      sessionStatus: toStatus(session),
      eventStreamId,
      // The computer reports its latest number later than the event itself.
      lastSeqId: Math.max(session.record.lastEventSeq, isSameLog ? afterSeqId : 0),
      desktop_execution: { status: isOnline ? 'ready' : 'unavailable' },
    };
  }

  /** Yields batches of events as JSON texts, until `signal` aborts. Throws if the log is replaced. */
  async *follow(
    identityId: string,
    sessionId: string,
    { afterSeqId: afterSeq, eventStreamId }: Position,
    signal: AbortSignal,
  ): AsyncGenerator<string[], void> {
    const name = this.#devices.sessions.nameLog(identityId, sessionId);
    const isSameLog = (eventStreamId ?? name) === name;
    const start = { afterSeq: isSameLog ? afterSeq : 0, eventStreamId: name, signal };
    for await (const batch of this.#devices.sessions.follow(identityId, sessionId, start)) {
      // Its events do not say to which log they belong, so the client has to join again.
      if (batch.eventStreamId !== name) throw new Error('The log of the session was replaced');
      yield batch.events.map((event) => JSON.stringify(event));
    }
  }

  /** Begins a task on a computer. A repeated request has the same id and no further effect. */
  async create(
    identityId: string,
    deviceId: string,
    id: string,
    prompt: readonly PromptBlock[],
  ): Promise<PromptReceipt> {
    const sessionId = await translateErrors(() =>
      this.#devices.createTask(identityId, deviceId, { id, prompt }),
    );
    return { session_id: sessionId, turn_id: id };
  }

  prompt(identityId: string, sessionId: string, id: string, prompt: unknown): Promise<unknown> {
    const params = { sessionId, prompt };
    return this.#dispatch(identityId, sessionId, id, { id, method: SESSION_METHOD.prompt, params });
  }

  cancel(identityId: string, sessionId: string): Promise<unknown> {
    const message = { method: SESSION_METHOD.cancel, params: { sessionId } };
    return this.#dispatch(identityId, sessionId, randomUUID(), message);
  }

  answer(
    identityId: string,
    sessionId: string,
    permissionRequestId: string,
    answer: object,
  ): Promise<unknown> {
    const id = randomUUID();
    const params = { sessionId, permissionRequestId, ...answer };
    return this.#dispatch(identityId, sessionId, id, { id, method: SESSION_METHOD.answer, params });
  }

  #dispatch(
    identityId: string,
    sessionId: string,
    operationId: string,
    message: object,
  ): Promise<unknown> {
    const request = { operationId, jsonRpcMessage: { jsonrpc: '2.0', ...message } };
    return translateErrors(() =>
      this.#devices.sessions.request(identityId, sessionId, 'dispatchAcp', request),
    );
  }

  #isOnline(identityId: string, { deviceId }: DeviceSession): boolean {
    return this.#devices.find(identityId, deviceId)?.presence === 'online';
  }

  #toItem(identityId: string, session: DeviceSession): SessionItem {
    const { deviceId, record } = session;
    return {
      id: record.sessionId,
      name: record.title ?? '',
      session_status: toStatus(session),
      agent_id: typeof record.agentId === 'string' ? record.agentId : '',
      pinned: record.pinned,
      // A computer that is off could not mark the task as read.
      unread_count: record.unread && this.#isOnline(identityId, session) ? 1 : 0,
      created_at: record.createdAt,
      updated_at: record.updatedAt,
      extra_data: {
        execute_env: 'desktop_local',
        desktop_device_id: deviceId,
        desktop_event_stream_id: record.eventStreamId,
      },
    };
  }

  #require(identityId: string, sessionId: string | undefined): DeviceSession {
    const session = this.#devices.sessions.find(identityId, sessionId ?? '');
    if (!session) throw new SessionError('SESSION_NOT_FOUND');
    return session;
  }
}

function toStatus({ record }: DeviceSession): SessionItem['session_status'] {
  return sessionStatusSchema.safeParse(record.runtimeState).data ?? 'idle';
}

const passedOn = [
  'SESSION_NOT_FOUND',
  'SESSION_BUSY',
  'QUESTION_CLOSED',
  'DEVICE_OFFLINE',
  'REMOTE_ACCESS_OFF',
] as const;

async function translateErrors<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof DeviceRequestError)) throw error;
    const { reason, code } = error;
    const known = passedOn.find((each) => each === reason);
    if (known) throw new SessionError(known);
    if (code === 'UNAVAILABLE') throw new SessionError('TASKS_UNAVAILABLE');
    if (code === 'INVALID_ARGUMENT') throw new SessionError('INVALID_REQUEST');
    throw error;
  }
}
