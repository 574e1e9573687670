import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import type { Prepared } from '../adapter-registry.ts';
import { defineModuleAdapter } from './held-value.ts';

interface RecommendedPrompt {
  id: string;
  /** What the home page shows. */
  displayPrompt: string;
  /** What is submitted. */
  actualPrompt: string;
  category?: string;
  type: string;
}

export interface RecommendedPrompts {
  batches: readonly { batchId: string; items: readonly RecommendedPrompt[] }[];
  signature: string;
}

const batchSize = 3;
const maxSearchDepth = 3;

// Several generations of servers deliver prompts, each with its own names.
const names = {
  batchId: ['batchId', 'batch_id', 'requestId', 'request_id'],
  list: ['data', 'result', 'items', 'list', 'prompts', 'recommendedPrompts', 'recommended_prompts'],
  id: ['id', 'promptId', 'prompt_id'],
  actual: ['actualPrompt', 'actual_prompt', 'actual', 'prompt', 'content', 'text'],
  display: ['displayPrompt', 'display_prompt', 'display', 'title'],
  category: ['category', 'categoryName', 'category_name'],
};

export const recommendedPromptsClientConfigAdapter = defineModuleAdapter<RecommendedPrompts | null>(
  {
    moduleKey: 'recommended-prompts',
    empty: null,
    prepare: (module) => prepareHomepageRecommendedPromptsModule(module, 'config'),
  },
);

/** Normalises a payload into batches of up to three prompts. `key` goes into the ids that it generates. */
export function prepareHomepageRecommendedPromptsModule(
  payload: unknown,
  key: string,
): Prepared<RecommendedPrompts> {
  const isEnvelope = isRecord(payload) && payload.code === 'ok';
  const candidates = findBatches(payload) ?? (isEnvelope ? findBatches(payload.data) : undefined);
  if (!candidates) return { ok: false, reason: 'recommended-prompts schema is invalid' };
  const batches = candidates
    .map((batch, index) => ({
      batchId: firstText(batch, names.batchId) ?? `recommended-prompts-${key}-${index}`,
      items: normalizePrompts(findList(batch) ?? []),
    }))
    .filter(({ items }) => items.length > 0);
  if (batches.length === 0 && candidates.some((batch) => findList(batch)?.length)) {
    return { ok: false, reason: 'recommended-prompts contains no usable items' };
  }
  return { ok: true, value: deepFreeze({ batches, signature: canonicalJsonDigest(batches) }) };
}

function findBatches(payload: unknown): unknown[] | undefined {
  if (isRecord(payload) && Array.isArray(payload.batches)) return payload.batches;
  const items = isRecord(payload) ? payload.items : payload;
  if (!Array.isArray(items)) return undefined;
  return Array.from({ length: Math.ceil(items.length / batchSize) }, (_, index) =>
    items.slice(index * batchSize, (index + 1) * batchSize),
  );
}

function findList(value: unknown, depth = 0): unknown[] | undefined {
  if (Array.isArray(value)) return value;
  if (!isRecord(value) || depth >= maxSearchDepth) return undefined;
  return names.list.map((name) => findList(value[name], depth + 1)).find(Boolean);
}

function normalizePrompts(candidates: unknown[]): RecommendedPrompt[] {
  const prompts = new Map<string, RecommendedPrompt>();
  for (const [index, candidate] of candidates.entries()) {
    const prompt = normalizePrompt(candidate, index);
    if (!prompt) continue;
    let { id } = prompt;
    for (let suffix = index; prompts.has(id); suffix += 1) id = `${prompt.id}-${suffix}`;
    prompts.set(id, { ...prompt, id });
    if (prompts.size === batchSize) break;
  }
  return [...prompts.values()];
}

function normalizePrompt(candidate: unknown, index: number): RecommendedPrompt | undefined {
  const isText = typeof candidate === 'string';
  const actualPrompt = isText ? candidate.trim() : firstText(candidate, names.actual);
  if (!actualPrompt) return undefined;
  const category = firstText(candidate, names.category);
  return {
    id: firstText(candidate, names.id) ?? `${isText ? 'recommended-prompt' : 'prompt'}-${index}`,
    displayPrompt: firstText(candidate, names.display) ?? actualPrompt,
    actualPrompt,
    ...(category && { category }),
    type: firstText(candidate, ['type']) ?? 'fallback',
  };
}

/** Returns the first of the members that holds a text other than white space, trimmed. */
function firstText(record: unknown, members: string[]): string | undefined {
  if (!isRecord(record)) return undefined;
  return members
    .map((name) => record[name])
    .map((value) => (typeof value === 'string' ? value.trim() : ''))
    .find(Boolean);
}
