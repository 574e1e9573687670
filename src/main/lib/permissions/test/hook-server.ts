import { text } from 'node:stream/consumers';
import { startServer } from '#test/http-servers.ts';

interface HookRequest {
  headers: Record<string, unknown>;
  body: Record<string, unknown>;
}

/** Starts an organisation's hook endpoint that gives these answers in order, and empty ones after that. */
export async function startHookEndpoint(answers: { status?: number; text: string }[]) {
  const asked: HookRequest[] = [];
  const port = await startServer((request, response) => {
    void text(request).then((body) => {
      asked.push({ headers: request.headers, body: JSON.parse(body) });
      const { status = 200, text: answer } = answers.shift() ?? { text: '' };
      response.writeHead(status).end(answer);
    });
  });
  const handler = { type: 'http' as const, url: `http://127.0.0.1:${port}/hook`, timeout: 5 };
  return { asked, handler };
}
