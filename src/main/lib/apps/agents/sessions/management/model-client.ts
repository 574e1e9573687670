import { runAuxiliaryQuery } from '#main/lib/agent-engines/auxiliary/auxiliary-work.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { practiceModelId } from '#shared/agent-services.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';

const timeoutMs = 45_000;
const maxTokens = 4096;

interface ManagementQuestion {
  /** Names the management task, for the choice of the model and for the log. */
  readonly task: string;
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly signal?: AbortSignal;
}

/** Has a model write texts about sessions, in one answer without tools. */
export class SessionManagementModelClient {
  readonly #models: Pick<UtilityModelClient, 'query'>;

  constructor(models: Pick<UtilityModelClient, 'query'>) {
    this.#models = models;
  }

  /** Returns the model's answer. Throws if it is empty or was cut off, and while only the practice model is there. */
  async complete({ task, prompt, systemPrompt, signal }: ManagementQuestion): Promise<string> {
    signal?.throwIfAborted();
    const purpose = `session_management_${task}`;
    const answer = await this.#query(purpose, { prompt, systemPrompt, signal });
    signal?.throwIfAborted();
    const { assistantText, truncated, hasPendingToolCalls, toolCalls, route } = answer;
    if (route.modelId === practiceModelId) {
      const message = 'Managing sessions with a model needs a connected model';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const isComplete = !truncated && !hasPendingToolCalls && toolCalls.length === 0;
    if (isComplete && assistantText.trim() !== '') return assistantText;
    throw new AgentCapabilityError('INTERNAL_ERROR', '会话管理模型未返回完整的文本结果');
  }

  async #query(
    purpose: string,
    { signal, ...question }: Omit<ManagementQuestion, 'task'>,
  ): ReturnType<UtilityModelClient['query']> {
    try {
      return await runAuxiliaryQuery((controller, scope) =>
        this.#models.query({
          ...question,
          purpose,
          level: 'lite',
          maxTokens,
          maxRounds: 1,
          timeoutMs,
          owner: { scope, sessionId: purpose },
          signal: signal ? AbortSignal.any([signal, controller.signal]) : controller.signal,
        }),
      );
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      throw new AgentCapabilityError('DEADLINE_EXCEEDED', '会话管理模型响应超时');
    }
  }
}
