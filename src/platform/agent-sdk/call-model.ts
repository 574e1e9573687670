import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import { AnswerBuilder } from './model/answer-builder.ts';
import { ModelClient } from './model/model-client.ts';
import { buildRequest } from './model/request.ts';
import type { AgentTransport, ModelSettings, RequestLimits } from './options.ts';

interface ModelCall {
  model: ModelSettings;
  prompt: string | ContentBlock[];
  system?: string;
  /** Required unless the model is an own-key model. */
  gateway?: { transport: AgentTransport; auth?: () => Promise<Record<string, string>> };
  signal?: AbortSignal;
  /** Pass `maxAttempts: 1` to try a server without retries. */
  requestLimits?: Partial<RequestLimits>;
}

interface ModelCallResult {
  /** May be empty, for example when a reasoning model uses up its output limit before it answers. */
  text: string;
  stopReason: string | null;
  usage: ModelUsage;
}

/** Makes one model call without tools or a session, in any format. Throws a `ModelFailure`, or the abort reason. */
export async function callModel(call: ModelCall): Promise<ModelCallResult> {
  const { model, system, gateway, signal = new AbortController().signal } = call;
  const client = new ModelClient({
    transport: gateway?.transport,
    limits: call.requestLimits,
    headers: async () => (await gateway?.auth?.()) ?? {},
  });
  const messages = [{ role: 'user' as const, content: call.prompt }];
  const request = buildRequest({ model, system, tools: [], messages });
  const builder = new AnswerBuilder();
  for await (const event of client.stream(request, { model, signal })) builder.add(event);
  const { stop_reason: stopReason, usage } = builder.answer;
  return { text: builder.partialText, stopReason, usage };
}
