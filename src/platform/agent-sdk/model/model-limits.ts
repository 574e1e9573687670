import { readContextWindow, rejectsImages } from '#shared/model-api/server-errors.ts';
import type { ModelSettings } from '../options.ts';
import type { ModelFailure } from './model-failure.ts';

const minOutputTokens = 256;
/** The share of the context window that stays free, because the size of a request is only an estimate. */
const safetyShare = 0.03;

type Limits = Partial<Pick<ModelSettings, 'contextWindow' | 'readsImages'>>;

/** Remembers where a server's errors have shown a model to be more limited than its settings say. */
export class ModelLimits {
  readonly #learned = new Map<string, Limits>();

  apply(model: ModelSettings): ModelSettings {
    return { ...model, ...this.#learned.get(keyOf(model)) };
  }

  /** Learns from a failure. Returns true if it revealed a new limit, so that a retry may succeed. */
  learn(model: ModelSettings, failure: ModelFailure): boolean {
    const limit = findNewLimit(this.apply(model), failure);
    if (!limit) return false;
    const key = keyOf(model);
    this.#learned.set(key, { ...this.#learned.get(key), ...limit });
    return true;
  }
}

/** Lowers the output limit to the room left after `inputTokens`. Many servers reject a request whose sum is too large. */
export function fitOutput(model: ModelSettings, inputTokens: number): ModelSettings {
  const { contextWindow, thinkingBudget } = model;
  const room = Math.min(contextWindow / 4, contextWindow * (1 - safetyShare) - inputTokens);
  const maxOutputTokens = Math.max(minOutputTokens, Math.floor(room));
  if (maxOutputTokens >= model.maxOutputTokens) return model;
  const budget = thinkingBudget && Math.min(thinkingBudget, Math.floor(maxOutputTokens / 2));
  return { ...model, maxOutputTokens, thinkingBudget: budget };
}

function findNewLimit(model: ModelSettings, { kind, reason }: ModelFailure): Limits | undefined {
  if (kind === 'context-window-exceeded') {
    const contextWindow = readContextWindow(reason);
    return contextWindow && contextWindow < model.contextWindow ? { contextWindow } : undefined;
  }
  return model.readsImages !== false && rejectsImages(reason) ? { readsImages: false } : undefined;
}

/** The key includes the stated limits, so that what was learned is forgotten when the user changes them. */
function keyOf({ id, ownKey, contextWindow, readsImages }: ModelSettings): string {
  return JSON.stringify([id, ownKey?.payload.url, contextWindow, readsImages]);
}
