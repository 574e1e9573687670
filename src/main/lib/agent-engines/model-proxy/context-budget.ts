import type { IncomingHttpHeaders } from 'node:http';
import { parseJson } from '#shared/json.ts';
import type { ModelLimits } from '#shared/models/session-route.ts';
import type { ModelConnectionRequest } from '../model-connections/model-connection.ts';
import type { ResponseTap } from './pipe-response.ts';

export interface ContextPolicy {
  modelId: string;
  limits: ModelLimits;
  onPressure?: ModelConnectionRequest['onModelContextPressure'];
  getRequestContext: NonNullable<ModelConnectionRequest['getModelRequestContext']>;
}

const pressureShare = 0.9;
const charactersPerToken = 4;
/** Chat Completions servers report the usage in their last chunk. */
const usageTailLength = 4096;
const inlineFile = /;base64,[\w+/=]+/g;

/** Estimates how full the context of a Chat Completions session is, from the last usage and the growth since. */
export class ModelRequestContextBudget {
  #measured: { contextKey: string; length: number; tokens: number } | undefined;

  /** Reports a request that nearly fills the input. Returns the tap that reads its usage, if it is tracked. */
  observe(
    policy: ContextPolicy,
    headers: IncomingHttpHeaders,
    body: Buffer,
  ): ResponseTap | undefined {
    const text = body.toString();
    const contextKey = policy.getRequestContext({ headers, body: parseJson(text) });
    const maxInputTokens = policy.limits.maxInputTokens ?? policy.limits.contextWindow;
    if (!contextKey || !maxInputTokens) return undefined;

    const { length } = text.replaceAll(inlineFile, '');
    const known = this.#measured?.contextKey === contextKey ? this.#measured : undefined;
    const growth = Math.ceil((length - (known?.length ?? 0)) / charactersPerToken);
    const estimatedInputTokens = (known?.tokens ?? 0) + growth;
    if (estimatedInputTokens >= maxInputTokens * pressureShare) {
      policy.onPressure?.({ contextKey, estimatedInputTokens, maxInputTokens });
    }

    let tail = '';
    return {
      write: (chunk) => {
        tail = (tail + Buffer.from(chunk).toString('latin1')).slice(-usageTailLength);
      },
      end: () => {
        const tokens = Number([...tail.matchAll(/"prompt_tokens":\s*(\d+)/g)].at(-1)?.[1]);
        if (tokens > 0) this.#measured = { contextKey, length, tokens };
      },
    };
  }
}
