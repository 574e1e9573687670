import type { WebSocket } from 'ws';
import type * as z from 'zod';
import {
  CHANNEL,
  CHAT_SOCKET_PATH,
  CLOSE_CODE,
  type Frame,
  frameSchema,
  HEARTBEAT,
  type JoinAnswer,
  NOTIFY_SOCKET_PATH,
  PING_INTERVAL_MS,
  PONG_TIMEOUT_MS,
  SESSION_METHOD,
  SESSION_NOTIFICATION,
  sessionRequestSchemas,
} from '#shared/cloud-sessions/protocol.ts';
import { parseJson } from '#shared/json.ts';
import type { SocketRoute } from '../core/sockets.ts';
import type { ComputerTasks } from '../devices/computer-tasks.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { SessionError, type SessionService, toSessionError } from './session-service.ts';

export interface SessionHeartbeat {
  pingIntervalMs?: number;
  pongTimeoutMs?: number;
}

interface Options extends SessionHeartbeat {
  accounts: Accounts;
  sessions: SessionService;
  /** Serves the tasks on the user's computers in the same way. */
  computerTasks?: ComputerTasks;
}

type Handler = (params: unknown) => unknown;

const methodNotFound = -32601;
const requestRefused = -32000;

/** Serves the sockets on which applications follow and control sessions. */
export class SessionSockets {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  get routes(): SocketRoute[] {
    const { sessions, computerTasks } = this.#options;
    return [
      this.#route(CHAT_SOCKET_PATH, ({ identity }, socket) => {
        const reader = new SessionReader({
          socket,
          sessions,
          computerTasks,
          identityId: identity.id,
        });
        serveRequests(socket, reader.handlers);
      }),
      this.#route(NOTIFY_SOCKET_PATH, ({ identity }, socket) => {
        const stop = sessions.notified.on(({ identityId, method, params }) => {
          if (identityId === identity.id) send(socket, CHANNEL.data, { method, params });
        });
        const stopOthers = computerTasks?.onListChanged(identity.id, (sessionId) => {
          const params = { reason: 'computer', sessionId };
          send(socket, CHANNEL.data, { method: SESSION_NOTIFICATION.feedChanged, params });
        });
        socket.on('close', () => {
          stop();
          stopOthers?.();
        });
      }),
    ];
  }

  #route(path: string, serve: (access: Access, socket: WebSocket) => void): SocketRoute {
    const { accounts } = this.#options;
    return {
      path,
      accept: (call) => {
        const access = accounts.requireAccess(call);
        return (socket) => {
          this.#keepAlive(socket, () => accounts.requireAccess(call));
          const stop = accounts.sessionEnded.on((id) => {
            if (id === access.sessionId) socket.close(CLOSE_CODE.TOKEN_EXPIRED);
          });
          socket.on('close', stop);
          serve(access, socket);
        };
      },
    };
  }

  /** Cuts a connection that has gone silent, and closes one whose token has expired or whose user has signed out. */
  #keepAlive(socket: WebSocket, checkAccess: () => void): void {
    const { pingIntervalMs = PING_INTERVAL_MS, pongTimeoutMs = PONG_TIMEOUT_MS } = this.#options;
    let deadline: NodeJS.Timeout | undefined;
    const timer = setInterval(() => {
      try {
        checkAccess();
      } catch {
        return socket.close(CLOSE_CODE.TOKEN_EXPIRED);
      }
      send(socket, CHANNEL.control, { method: HEARTBEAT.ping });
      deadline ??= setTimeout(() => socket.terminate(), pongTimeoutMs);
    }, pingIntervalMs);
    socket.on('message', (data: Buffer) => {
      clearTimeout(deadline);
      deadline = undefined;
      const frame = parseFrame(data);
      if (frame?.type === CHANNEL.control && frame.payload.method === HEARTBEAT.ping)
        send(socket, CHANNEL.control, { method: HEARTBEAT.pong });
    });
    socket.on('close', () => {
      clearInterval(timer);
      clearTimeout(deadline);
    });
  }
}

interface ReaderOptions extends Pick<Options, 'sessions' | 'computerTasks'> {
  socket: WebSocket;
  identityId: string;
}

/** Follows the sessions that one client has joined, and passes its messages on. */
class SessionReader {
  readonly #socket: WebSocket;
  readonly #sessions: SessionService;
  readonly #computerTasks: ComputerTasks | undefined;
  readonly #identityId: string;
  readonly #joined = new Map<string, AbortController>();

  constructor({ socket, sessions, computerTasks, identityId }: ReaderOptions) {
    this.#socket = socket;
    this.#sessions = sessions;
    this.#computerTasks = computerTasks;
    this.#identityId = identityId;
    socket.on('close', () => {
      for (const following of this.#joined.values()) following.abort();
    });
  }

  get handlers(): Record<string, Handler> {
    const { join, leave, prompt, cancel, answer } = sessionRequestSchemas;
    const [sessions, identityId] = [this.#sessions, this.#identityId];
    const findComputerTasks = (sessionId: string) => this.#findComputerTasks(sessionId);
    return {
      [SESSION_METHOD.join]: handler(join, (params) => this.#join(params)),
      [SESSION_METHOD.leave]: handler(leave, ({ sessionId }) => this.#leave(sessionId)),
      [SESSION_METHOD.prompt]: handler(prompt, ({ sessionId, promptId, prompt: blocks }) =>
        (findComputerTasks(sessionId) ?? sessions).prompt(identityId, sessionId, promptId, blocks),
      ),
      [SESSION_METHOD.cancel]: handler(cancel, ({ sessionId }) =>
        (findComputerTasks(sessionId) ?? sessions).cancel(identityId, sessionId),
      ),
      [SESSION_METHOD.answer]: handler(
        answer,
        ({ sessionId, permissionRequestId, outcome, optionId, answerTexts }) =>
          (findComputerTasks(sessionId) ?? sessions).answer(
            identityId,
            sessionId,
            permissionRequestId,
            { outcome, optionId, answerTexts },
          ),
      ),
    };
  }

  #join({
    sessionId,
    afterSeqId,
    eventStreamId: knownStreamId,
  }: z.infer<typeof sessionRequestSchemas.join>): JoinAnswer {
    const computerTasks = this.#findComputerTasks(sessionId);
    if (computerTasks) {
      const position = { afterSeqId, eventStreamId: knownStreamId };
      const answer = computerTasks.describe(this.#identityId, sessionId, position);
      const { signal } = this.#enter(sessionId);
      const events = computerTasks.follow(this.#identityId, sessionId, position, signal);
      setImmediate(() => void this.#deliver(events));
      return answer;
    }
    const session = this.#sessions.require(this.#identityId, sessionId);
    const { eventStreamId } = session.record;
    const following = this.#enter(sessionId);
    const isSameLog = (knownStreamId ?? eventStreamId) === eventStreamId;
    // A log that was restored from a backup can be shorter than what the client knows.
    const start = isSameLog && afterSeqId <= session.lastSeqId ? afterSeqId : 0;
    const signal = AbortSignal.any([following.signal, session.deleted]);
    // The answer goes first.
    setImmediate(() => void this.#deliver(session.log.follow(start, signal)));
    return { sessionStatus: session.status, eventStreamId, lastSeqId: session.lastSeqId };
  }

  #findComputerTasks(sessionId: string): ComputerTasks | undefined {
    return this.#computerTasks?.has(this.#identityId, sessionId) ? this.#computerTasks : undefined;
  }

  /** Joining again replaces the earlier position. */
  #enter(sessionId: string): AbortController {
    this.#leave(sessionId);
    const following = new AbortController();
    this.#joined.set(sessionId, following);
    return following;
  }

  #leave(sessionId: string): void {
    this.#joined.get(sessionId)?.abort();
    this.#joined.delete(sessionId);
  }

  async #deliver(batches: AsyncIterable<string[]>): Promise<void> {
    try {
      for await (const events of batches) {
        const frames = events.map((event) => `{"type":"${CHANNEL.data}","payload":${event}}`);
        // Waiting for the client keeps a slow one from filling the memory.
        await Promise.all(frames.map((frame) => sendAndWait(this.#socket, frame)));
      }
    } catch (error) {
      if (this.#socket.readyState !== this.#socket.OPEN) return;
      console.error('Local services: Failed to deliver the events of a session.', error);
      // The client joins again and continues where it was.
      this.#socket.terminate();
    }
  }
}

function handler<Params>(schema: z.ZodType<Params>, handle: (params: Params) => unknown): Handler {
  return (params) => {
    const parsed = schema.safeParse(params);
    if (!parsed.success) throw new SessionError('INVALID_REQUEST');
    return handle(parsed.data);
  };
}

function serveRequests(socket: WebSocket, handlers: Record<string, Handler>): void {
  socket.on('message', (data: Buffer) => {
    const { type, payload } = parseFrame(data) ?? {};
    if (type !== CHANNEL.data || payload?.id === undefined || payload.method === undefined) return;
    const { id, method, params } = payload;
    const respond = async (): Promise<object> => {
      if (!Object.hasOwn(handlers, method))
        return { id, error: { code: methodNotFound, message: `Unknown method: ${method}` } };
      try {
        return { id, result: (await handlers[method]!(params)) ?? {} };
      } catch (reason) {
        const error = toSessionError(reason);
        const isRefusal = error instanceof SessionError;
        if (!isRefusal) console.error(`Local services: ${method} failed.`, error);
        const code = isRefusal ? error.code : 'INTERNAL';
        return { id, error: { code: requestRefused, message: code, data: { code } } };
      }
    };
    void respond().then((response) => send(socket, CHANNEL.data, response));
  });
}

function parseFrame(data: Buffer): Frame | undefined {
  return frameSchema.safeParse(parseJson(data.toString())).data;
}

function send(socket: WebSocket, type: Frame['type'], message: object): void {
  if (socket.readyState !== socket.OPEN) return;
  socket.send(JSON.stringify({ type, payload: { jsonrpc: '2.0', ...message } }));
}

function sendAndWait(socket: WebSocket, frame: string): Promise<void> {
  return new Promise((resolve, reject) => {
    socket.send(frame, (error) => (error ? reject(error) : resolve()));
  });
}
