import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { startServer } from '#test/http-servers.ts';
import type { EngineModelEndpoint } from '../../events/engine-session.ts';
import type { UpstreamFailure } from '../../model-connections/model-connection.ts';

export type ModelStep =
  | { text: string }
  | { tool: string; namespace?: string; input: object }
  | { status: number; message: string }
  | 'hang';

interface ScriptedModel {
  endpoint: EngineModelEndpoint;
  requests: { headers: IncomingHttpHeaders; body: string }[];
}

/** Starts a model server that answers each request with the next step, and remembers failures as the proxy does. */
export async function startScriptedModel(
  apiProtocol: 'openai-chat' | 'openai-responses',
  steps: ModelStep[],
): Promise<ScriptedModel> {
  const requests: ScriptedModel['requests'] = [];
  const failures: UpstreamFailure[] = [];
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const body = JSON.stringify(await json(request));
    const step = steps[requests.length] ?? { status: 400, message: 'The script has ended' };
    const id = `call_${requests.push({ headers: request.headers, body })}`;
    if (step === 'hang') return;
    if ('status' in step) {
      const failure = {
        status: step.status,
        body: JSON.stringify({ error: { message: step.message } }),
      };
      failures.push(failure);
      response.writeHead(failure.status, { 'content-type': 'application/json' }).end(failure.body);
      return;
    }
    const events = apiProtocol === 'openai-chat' ? chatEvents(step, id) : responsesEvents(step, id);
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''));
  };
  const port = await startServer((request, response) => void answer(request, response));
  const endpoint: EngineModelEndpoint = {
    apiProtocol,
    baseUrl: `http://127.0.0.1:${port}/v1`,
    apiKey: 'key-of-the-proxy',
    modelId: 'scripted',
    takeLastFailure: () => failures.splice(0).at(-1),
  };
  return { endpoint, requests };
}

type Answer = Exclude<ModelStep, 'hang' | { status: number }>;

function chatEvents(step: Answer, id: string): object[] {
  const delta =
    'text' in step
      ? { content: step.text }
      : {
          tool_calls: [
            { index: 0, id, function: { name: step.tool, arguments: JSON.stringify(step.input) } },
          ],
        };
  return [
    { choices: [{ index: 0, delta }] },
    {
      choices: [{ index: 0, delta: {}, finish_reason: 'text' in step ? 'stop' : 'tool_calls' }],
      usage: { prompt_tokens: 5, completion_tokens: 2 },
    },
  ];
}

function responsesEvents(step: Answer, id: string): object[] {
  const usage = { input_tokens: 5, output_tokens: 2, total_tokens: 7 };
  const completed = { type: 'response.completed', response: { id, usage } };
  if ('tool' in step) {
    const { tool: name, namespace, input } = step;
    const item = {
      type: 'function_call',
      id,
      status: 'completed',
      call_id: id,
      name,
      namespace,
      arguments: JSON.stringify(input),
    };
    return [
      { type: 'response.output_item.added', output_index: 0, item },
      { type: 'response.output_item.done', output_index: 0, item },
      completed,
    ];
  }
  const item = { type: 'message', id, role: 'assistant' };
  return [
    { type: 'response.output_item.added', output_index: 0, item: { ...item, content: [] } },
    { type: 'response.output_text.delta', item_id: id, delta: step.text },
    {
      type: 'response.output_item.done',
      output_index: 0,
      item: { ...item, content: [{ type: 'output_text', text: step.text }] },
    },
    completed,
  ];
}
