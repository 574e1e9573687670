import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
  createServer,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import {
  type ModelApiFormat,
  modelApiFormatSchema,
  modelApiFormats,
} from '#shared/model-api/model-api-format.ts';
import { chatEvents, findChatFaults } from './chat-format.ts';
import { findMessagesFaults, messagesEvents } from './messages-format.ts';
import { findResponsesFaults, responsesEvents } from './responses-format.ts';
import type { Answer, AnswerEvents, Quirks } from './scripted-answer.ts';

/** A request in any format. */
interface ReceivedRequest {
  format: ModelApiFormat;
  headers: IncomingHttpHeaders;
  body: Record<string, unknown>;
  /** The body as it was sent. */
  text: string;
  /** Why the server rejected the request without asking the script. */
  rejection?: string;
}

export interface ModelServerOptions extends Quirks {
  /** The formats that the server speaks. Defaults to all three. */
  formats?: ModelApiFormat[];
  /** Requires this key: in "x-api-key" for Messages, and as a bearer token otherwise or with `wantsBearer`. */
  apiKey?: string;
  wantsBearer?: boolean;
  /** Rejects requests whose input, at four bytes a token, and output limit are larger together. */
  contextWindow?: number;
  readsImages?: boolean;
  /** Tells at "/props" with how much context the model is loaded. */
  loadedContext?: number;
}

interface ScriptedModelServer {
  baseUrl: string;
  /** The bodies of the Messages requests. */
  requests: MessagesRequest[];
  received: ReceivedRequest[];
}

type Script = (Answer | ((request: ReceivedRequest) => Answer))[];

const formats = {
  anthropic: { findFaults: findMessagesFaults, eventsOf: messagesEvents },
  openai: { findFaults: findChatFaults, eventsOf: chatEvents },
  openai_responses: { findFaults: findResponsesFaults, eventsOf: responsesEvents },
};

/**
 * Starts a model server for one test. It gives the scripted answers in order, in the format of each request, and
 * rejects what a real server would reject. It lists the model "served" at "/v1/models".
 */
export async function startModelServer(
  script: Script,
  options: ModelServerOptions = {},
): Promise<ScriptedModelServer> {
  const requests: MessagesRequest[] = [];
  const received: ReceivedRequest[] = [];
  const handle = async (incoming: IncomingMessage, response: ServerResponse): Promise<void> => {
    const format = (options.formats ?? modelApiFormatSchema.options).find(
      (known) => incoming.url === `/v1/${modelApiFormats[known].path}`,
    );
    if (!format) return answerOtherPath(incoming, response, options);
    const sent = await text(incoming);
    const body = JSON.parse(sent) as MessagesRequest;
    const request: ReceivedRequest = { format, headers: incoming.headers, body, text: sent };
    const number = received.push(request);
    if (format === 'anthropic') requests.push(body);

    const rejection = findRejection(request, options);
    request.rejection = rejection?.error;
    const step = rejection ?? script.shift() ?? { status: 500, error: 'The script has ended' };
    const answer = typeof step === 'function' ? step(request) : step;
    if (answer.status) return sendError(response, answer.status, answer, format);
    const inputTokens = answer.inputTokens ?? (options.contextWindow ? countTokens(sent) : 10);
    const events = formats[format].eventsOf(answer, { number, inputTokens, quirks: options });
    sendEvents(response, answer, events);
  };
  const server = createServer((incoming, response) => {
    // Reading fails when the client aborts in the middle of its request.
    handle(incoming, response).catch((error: unknown) => response.destroy(error as Error));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { baseUrl: `http://127.0.0.1:${port}`, requests, received };
}

function answerOtherPath(
  { url = '', headers }: IncomingMessage,
  response: ServerResponse,
  { loadedContext: n_ctx, apiKey }: ModelServerOptions,
): void {
  const key = headers['x-api-key'] ?? headers.authorization?.replace('Bearer ', '');
  if (apiKey && key !== apiKey) return void response.writeHead(401).end();
  const pages: Record<string, object | undefined> = {
    '/v1/models': { data: [{ id: 'served' }] },
    '/props': n_ctx === undefined ? undefined : { default_generation_settings: { n_ctx } },
  };
  const page = pages[url];
  response.writeHead(page ? 200 : 404, { 'content-type': 'application/json' });
  response.end(JSON.stringify(page ?? { detail: `No route for ${url}` }));
}

function findRejection(request: ReceivedRequest, options: ModelServerOptions): Answer | undefined {
  const { format, headers, body } = request;
  const { apiKey, contextWindow = Infinity } = options;
  const isBearer = format !== 'anthropic' || options.wantsBearer;
  const key = isBearer ? headers.authorization?.replace('Bearer ', '') : headers['x-api-key'];
  if (apiKey && key !== apiKey) return { status: 401, error: `Incorrect API key: ${String(key)}` };

  const faults = formats[format].findFaults(body, options);
  if (faults.length > 0) return { status: 400, error: faults.join('\n') };
  if (options.readsImages === false && /"type":"(?:input_)?image/.test(request.text)) {
    return { status: 400, error: 'served is not a multimodal model' };
  }
  const output = Number(body.max_tokens ?? body.max_completion_tokens ?? body.max_output_tokens);
  const total = countTokens(request.text) + output;
  if (!(total > contextWindow)) return undefined;
  const error = `This model's maximum context length is ${contextWindow} tokens. However, you requested ${total} tokens.`;
  return { status: 400, error };
}

function countTokens(body: string): number {
  return Math.ceil(Buffer.byteLength(body) / 4);
}

function sendError(response: ServerResponse, status: number, answer: Answer, format: string): void {
  const error = { type: 'api_error', message: answer.error ?? '' };
  const body = format === 'anthropic' ? { type: 'error', error } : { error };
  response.writeHead(status, answer.headers).end(answer.body ?? JSON.stringify(body));
}

function sendEvents(response: ServerResponse, answer: Answer, events: AnswerEvents): void {
  const send = (event: object | string): void => {
    response.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
  };
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  events.content.forEach(send);
  if (answer.isSilent) return;
  if (answer.onlyPings) {
    const pings = setInterval(() => response.write(': ping\n\n'), 10);
    response.on('close', () => clearInterval(pings));
    return;
  }
  if (answer.isCut) {
    setImmediate(() => response.destroy());
    return;
  }
  if (answer.streamError) send(events.error);
  else if (!answer.endsEarly) events.end.forEach(send);
  response.end();
}
