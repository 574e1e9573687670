import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { type MessagesRequest, messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';

/** One answer of the scripted model. */
export interface Answer {
  thinking?: string;
  text?: string;
  calls?: { name: string; input: unknown }[];
  stopReason?: string;
  inputTokens?: number;
  status?: number;
  error?: string;
  headers?: Record<string, string>;
  /** Breaks the connection instead of ending the answer. */
  isCut?: boolean;
  /** Says nothing more after what is there. */
  isSilent?: boolean;
}

type Script = (Answer | ((request: MessagesRequest) => Answer))[];

/** A model over HTTP that gives these answers in their order, and keeps what it was asked. */
export async function startModelServer(script: Script): Promise<{
  baseUrl: string;
  requests: MessagesRequest[];
}> {
  const requests: MessagesRequest[] = [];
  const server = createServer((request, response) => {
    void readBody(request).then((body) => {
      const asked = JSON.parse(body) as MessagesRequest;
      requests.push(asked);
      const faults = findRequestFaults(messagesRequestSchema.parse(asked));
      const step =
        faults.length > 0
          ? { status: 400, error: faults.join('\n') }
          : (script.shift() ?? { status: 500, error: 'The script has ended' });
      answer(response, typeof step === 'function' ? step(asked) : step, requests.length);
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { baseUrl: `http://127.0.0.1:${port}`, requests };
}

async function readBody(request: IncomingMessage): Promise<string> {
  let body = '';
  for await (const chunk of request.setEncoding('utf8')) body += chunk;
  return body;
}

function answer(response: ServerResponse, step: Answer, number: number): void {
  if (step.status) {
    const error = { type: 'error', error: { type: 'api_error', message: step.error ?? '' } };
    response.writeHead(step.status, step.headers).end(JSON.stringify(error));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const send = (event: { type: string }): void => {
    response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  };
  const usage = { input_tokens: step.inputTokens ?? 10, output_tokens: 5 };
  const message = { id: `msg-${number}`, type: 'message', role: 'assistant', model: 'served' };
  send({
    type: 'message_start',
    message: { ...message, content: [], stop_reason: null, usage },
  } as { type: string });
  for (const [index, { start, deltas }] of blocksOf(step, number).entries()) {
    send({ type: 'content_block_start', index, content_block: start } as { type: string });
    for (const delta of deltas) {
      send({ type: 'content_block_delta', index, delta } as { type: string });
    }
    if (!step.isCut && !step.isSilent) {
      send({ type: 'content_block_stop', index } as { type: string });
    }
  }
  if (step.isSilent) return;
  if (step.isCut) {
    setImmediate(() => response.destroy());
    return;
  }
  const stopReason = step.stopReason ?? (step.calls ? 'tool_use' : 'end_turn');
  send({ type: 'message_delta', delta: { stop_reason: stopReason } } as { type: string });
  send({ type: 'message_stop' });
  response.end();
}

function blocksOf(step: Answer, number: number): { start: object; deltas: object[] }[] {
  const blocks: { start: object; deltas: object[] }[] = [];
  if (step.thinking) {
    blocks.push({
      start: { type: 'thinking', thinking: '' },
      deltas: [
        { type: 'thinking_delta', thinking: step.thinking },
        { type: 'signature_delta', signature: 'signed' },
      ],
    });
  }
  if (step.text) {
    const words = step.text.split(/(?<= )/);
    blocks.push({
      start: { type: 'text', text: '' },
      deltas: words.map((text) => ({ type: 'text_delta', text })),
    });
  }
  for (const [index, { name, input }] of (step.calls ?? []).entries()) {
    blocks.push({
      start: { type: 'tool_use', id: `call-${number}-${index}`, name, input: {} },
      deltas: [{ type: 'input_json_delta', partial_json: JSON.stringify(input) }],
    });
  }
  return blocks;
}
