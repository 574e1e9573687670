import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import { AnswerBuilder } from './model/answer-builder.ts';
import { ModelClient } from './model/model-client.ts';
import { buildRequest, type ConversationMessage, type ToolDeclaration } from './model/request.ts';
import type { AgentTransport, ModelSettings, RequestLimits } from './options.ts';

interface ModelCall {
  model: ModelSettings;
  prompt: string | ContentBlock[];
  system?: string;
  /** The tools that the model may ask for. The caller runs them. */
  tools?: readonly ToolDeclaration[];
  /** The earlier answers to the prompt, each with the results of its tool calls. */
  rounds?: { answer: ContentBlock[]; results: string | ContentBlock[] }[];
  /** Required unless the model is an own-key model. */
  gateway?: { transport: AgentTransport; auth?: () => Promise<Record<string, string>> };
  signal?: AbortSignal;
  /** Pass `maxAttempts: 1` to try a server without retries. */
  requestLimits?: Partial<RequestLimits>;
}

interface ModelCallResult {
  /** May be empty, for example when a reasoning model uses up its output limit before it answers. */
  text: string;
  content: ContentBlock[];
  stopReason: string | null;
  usage: ModelUsage;
}

/** Makes one model call without a session, in any format. Throws a `ModelFailure`, or the abort reason. */
export async function callModel(call: ModelCall): Promise<ModelCallResult> {
  const {
    model,
    system,
    tools = [],
    rounds = [],
    gateway,
    signal = new AbortController().signal,
  } = call;
  const client = new ModelClient({
    transport: gateway?.transport,
    limits: call.requestLimits,
    headers: async () => (await gateway?.auth?.()) ?? {},
  });
  const messages: ConversationMessage[] = [{ role: 'user', content: call.prompt }];
  for (const { answer, results } of rounds) {
    messages.push({ role: 'assistant', content: answer, model: model.id });
    messages.push({ role: 'user', content: results });
  }
  const request = buildRequest({ model, system, tools, messages });
  const builder = new AnswerBuilder();
  for await (const event of client.stream(request, { model, signal })) builder.add(event);
  const { stop_reason: stopReason, content, usage } = builder.answer;
  return { text: builder.partialText, content, stopReason, usage };
}
