import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { isRecord, parseJson } from '#shared/json.ts';
import { startServer } from '#test/http-servers.ts';
import type { RemoteControlConfig } from '../worker-transport.ts';

interface Received {
  /** Without the session. */
  path: string;
  method: string;
  body: Record<string, unknown>;
  authorization: string | undefined;
  isRefused?: boolean;
}

/** The remote-control center and its worker API, with one event log for all sessions. */
export interface RemoteControlServer {
  url: string;
  config: RemoteControlConfig;
  received: Received[];
  /** Answers the next requests with these statuses instead of carrying them out. By path. */
  faults: Map<string, number[]>;
  /** The events that the computer has published, in order. */
  published: () => Record<string, unknown>[];
  /** Refuses every batch that holds such an event. */
  refuses: (event: Record<string, unknown>) => boolean;
  /** Sends an event to the computer. */
  push: (event: { event_id?: string; source?: string; payload?: unknown }) => void;
  /** Repeats the last event. */
  repeat: () => void;
  /** Breaks the connections on which the computer reads events. */
  dropStreams: () => void;
  requestsTo: (path: string) => Received[];
}

export async function startRemoteControlServer(): Promise<RemoteControlServer> {
  const log: string[] = [];
  const streams = new Set<ServerResponse>();
  let epoch = 0;
  const events: Record<string, unknown>[] = [];

  const carryOut = ({ path, body }: Received): [status: number, answer: unknown] => {
    if (path === 'bridge') {
      epoch += 1;
      const worker_epoch = String(epoch);
      const worker_jwt = `worker-${epoch}`;
      return [200, { worker_jwt, api_base_url: server.url, expires_in: 3600, worker_epoch }];
    }
    if (path.startsWith('worker/') && body.worker_epoch !== epoch) return [409, {}];
    if (path === 'worker/events') {
      const batch = body.events as Record<string, unknown>[];
      if (batch.some(server.refuses)) return [400, {}];
      events.push(...batch);
    }
    if (path === 'worker/artifacts') {
      const upload_url = `${server.url}/upload`;
      return [200, { upload_url, upload_headers: { 'x-upload': '1' }, artifact_id: 'a1' }];
    }
    if (path === 'batch') {
      const sessions = body.sessions as { local_session_id: string }[];
      const results = sessions.map(({ local_session_id }) => ({
        local_session_id,
        session_id: `remote-${local_session_id}`,
        status: 'created',
      }));
      return [200, { results }];
    }
    return [200, {}];
  };

  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { pathname, searchParams } = new URL(request.url ?? '', server.url);
    const path = pathname.replace(/^\/sessions\/(?:remote[^/]*\/?)?/, '').replace(/^\//, '');
    const { method = '', headers } = request;
    const content = await text(request);
    const parsed = parseJson(content);
    const body = isRecord(parsed) ? parsed : { content };
    const record: Received = { path, method, body, authorization: headers.authorization };
    server.received.push(record);
    const fault = server.faults.get(path)?.shift();
    if (fault !== undefined) {
      record.isRefused = true;
      response.writeHead(fault).end('{}');
      return;
    }
    if (path === 'worker/events/stream') {
      record.body = Object.fromEntries(searchParams);
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.write(': hello\n\n');
      streams.add(response);
      for (const entry of log.slice(Number(searchParams.get('from_sequence_num') ?? 0)))
        response.write(entry);
      return;
    }
    const [status, result] = carryOut(record);
    response.writeHead(status).end(JSON.stringify(result));
  };
  const port = await startServer((request, response) => void answer(request, response));

  const send = (entry: string): void => {
    for (const stream of streams) stream.write(entry);
  };
  const server: RemoteControlServer = {
    url: `http://127.0.0.1:${port}`,
    config: { getCenterBaseUrl: () => `${server.url}/`, getDeviceToken: async () => 'device' },
    received: [],
    faults: new Map(),
    published: () => events,
    refuses: () => false,
    push(event) {
      const entry = `data: ${JSON.stringify({ ...event, sequence_num: log.length + 1 })}\n\n`;
      log.push(entry);
      send(entry);
    },
    repeat: () => send(log.at(-1) ?? ''),
    dropStreams() {
      for (const stream of streams) stream.destroy();
      streams.clear();
    },
    requestsTo: (path) => server.received.filter((request) => request.path === path),
  };
  return server;
}
