import { runAuxiliaryQuery } from '../auxiliary/auxiliary-work.ts';
import type { UtilityModelClient } from '../model-gateway/utility-model-client.ts';
import { type AuxiliaryQuery, UtilityModelGatewayError } from '../model-gateway/utility-query.ts';

interface UtilityRequest extends Pick<
  AuxiliaryQuery,
  | 'billingTurnId'
  | 'appModeId'
  | 'systemPrompt'
  | 'prompt'
  | 'signal'
  | 'subChatId'
  | 'modelKey'
  | 'selectedModelKey'
> {
  context: { invocationId: string };
  credentialSessionId: string;
  spec: {
    purpose: string;
    modelLevel: AuxiliaryQuery['level'];
    temperature?: number;
    limits: { maxOutputTokens: number; timeoutMs: number };
  };
}

interface Deps {
  models: Pick<UtilityModelClient, 'query'>;
}

/** Answers a utility request with a single model round and no tools. */
export class HostDirectUtilityModelClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws `UtilityModelGatewayError` if the answer was cut off or asks for tools. */
  async query({
    context,
    credentialSessionId,
    spec,
    signal,
    ...request
  }: UtilityRequest): Promise<{ text: string }> {
    const answer = await runAuxiliaryQuery((controller, scope) =>
      this.#deps.models.query({
        ...request,
        correlationId: context.invocationId,
        owner: { scope, sessionId: credentialSessionId },
        purpose: spec.purpose,
        level: spec.modelLevel,
        temperature: spec.temperature,
        maxTokens: spec.limits.maxOutputTokens,
        timeoutMs: spec.limits.timeoutMs,
        signal: signal ? AbortSignal.any([signal, controller.signal]) : controller.signal,
        maxRounds: 1,
      }),
    );
    if (answer.truncated || answer.hasPendingToolCalls) {
      throw new UtilityModelGatewayError(
        'Host auxiliary model returned an incomplete or tool response',
        502,
      );
    }
    return { text: answer.assistantText };
  }
}
