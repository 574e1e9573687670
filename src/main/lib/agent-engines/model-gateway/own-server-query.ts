import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import type { UtilityRouteLease } from '../models/utility-routes.ts';
import { parseAnthropicResponse, toAnthropicMessages } from './message-formats.ts';
import type { AskModel, AuxiliaryQuery } from './utility-query.ts';

/** Many own-key models think before they answer, and would use up a small output limit on that. */
const thinkingAllowance = 2048;

/** Asks through the agent SDK, which copes with the dialects of real servers. A failure is a `ModelFailure`. */
export function connectOwnServer(
  { maxTokens, tools }: AuxiliaryQuery,
  { modelId, apiProtocol, limits = {} }: UtilityRouteLease,
  ownKey: OwnKeyModel,
  signal: AbortSignal,
): AskModel {
  const { contextWindow = 0, maxOutputTokens = Infinity } = limits;
  const model = {
    id: modelId,
    format: modelApiFormatSchema.parse(apiProtocol),
    ownKey,
    contextWindow,
    maxOutputTokens: Math.min(maxTokens + thinkingAllowance, maxOutputTokens),
  };
  // Some servers want their reasoning back with a tool call, so earlier answers are sent as they came.
  const answers: ContentBlock[][] = [];
  return async (conversation) => {
    const { callModel } = await import('#platform/agent-sdk/call-model.ts');
    const results = toAnthropicMessages(conversation).filter(({ role }) => role === 'user');
    const { content, stopReason } = await callModel({
      model,
      system: conversation.systemPrompt,
      prompt: conversation.userPrompt,
      rounds: answers.map((answer, index) => ({
        answer,
        results: results[index + 1]?.content ?? [],
      })),
      tools,
      signal,
      requestLimits: { maxAttempts: 2 },
    });
    answers.push(content);
    return parseAnthropicResponse({ content, stop_reason: stopReason });
  };
}
