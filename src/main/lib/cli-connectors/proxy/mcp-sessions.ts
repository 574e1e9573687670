import { LATEST_PROTOCOL_VERSION } from '@modelcontextprotocol/client';
import { sessionHeader } from './proxy-request.ts';

/** Sends one JSON-RPC message to the server. */
type Post = (body: string, session: string | null) => Promise<Response>;

const maxSessions = 200;

/** Holds the MCP sessions of tools that send their calls without a handshake. */
export class McpSessions {
  readonly #sessions = new Map<string, Promise<string | null>>();

  /** Sends the message in the session of that key, which is opened first if there is none. */
  async send(key: string, body: string, post: Post): Promise<Response> {
    const session = await (this.#sessions.get(key) ?? this.#open(key, post));
    const response = await post(body, session);
    // The server has forgotten the session.
    if (response.status === 404) this.#sessions.delete(key);
    return response;
  }

  #open(key: string, post: Post): Promise<string | null> {
    const [oldest] = this.#sessions.keys();
    if (oldest !== undefined && this.#sessions.size >= maxSessions) this.#sessions.delete(oldest);
    const opened = shakeHands(post, () => this.#sessions.delete(key));
    this.#sessions.set(key, opened);
    opened.catch(() => this.#sessions.delete(key));
    return opened;
  }
}

/** Returns the id of a new session, or null if the server has no sessions. */
async function shakeHands(post: Post, onRefused: () => void): Promise<string | null> {
  const clientInfo = { name: 'command-line-tool', version: '1' };
  const params = { protocolVersion: LATEST_PROTOCOL_VERSION, capabilities: {}, clientInfo };
  const hello = { jsonrpc: '2.0', id: 'initialize', method: 'initialize', params };
  const response = await post(JSON.stringify(hello), null);
  await response.body?.cancel();
  if (!response.ok) {
    // The tool's own request will get the same refusal, and the next one may be answered.
    onRefused();
    return null;
  }
  const session = response.headers.get(sessionHeader);
  const done = { jsonrpc: '2.0', method: 'notifications/initialized' };
  await (await post(JSON.stringify(done), session)).body?.cancel();
  return session;
}
