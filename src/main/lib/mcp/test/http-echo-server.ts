import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { startServer } from '#test/http-servers.ts';

/** An MCP server over HTTP that knows its clients by sessions and wants a password. */
export async function startHttpEchoServer(): Promise<{
  url: string;
  forgetSessions: () => void;
  changePassword: () => void;
  /** Has one more tool from now on, and tells nobody. */
  addTool: (name: string) => void;
}> {
  const tools = ['echo'];
  let password = 'open';
  let session = randomUUID();
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { id, method, params } = JSON.parse((await text(request)) || '{}');
    const answer = (status: number, result?: object): void => {
      const headers = { 'content-type': 'application/json', 'mcp-session-id': session };
      response.writeHead(status, headers);
      response.end(result && JSON.stringify({ jsonrpc: '2.0', id, result }));
    };
    if (request.headers.authorization !== `Bearer ${password}`) answer(401);
    else if (request.method !== 'POST') answer(404);
    else if (method === 'initialize') {
      const { protocolVersion } = params;
      const serverInfo = { name: 'echo', version: '1' };
      answer(200, { protocolVersion, capabilities: { tools: {} }, serverInfo });
    } else if (request.headers['mcp-session-id'] !== session) answer(404);
    else if (id === undefined) answer(202);
    else if (method === 'tools/list') {
      const inputSchema = { type: 'object' };
      answer(200, { tools: tools.map((name) => ({ name, inputSchema })) });
    } else answer(200, { content: [{ type: 'text', text: params.arguments.text }] });
  };
  const port = await startServer((request, response) => void respond(request, response));
  return {
    url: `http://127.0.0.1:${port}/mcp`,
    forgetSessions: () => (session = randomUUID()),
    addTool: (name) => tools.push(name),
    changePassword: () => (password = randomUUID()),
  };
}
