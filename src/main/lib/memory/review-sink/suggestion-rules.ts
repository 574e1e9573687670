import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';

/** A skill that a review wants to create or to change. */
export interface ReviewedSuggestion {
  skillName: string;
  action: 'create' | 'update';
  summary: string;
  confidence: number;
  rationale?: string;
}

export interface RejectedSuggestion {
  skillName: string | null;
  action: string | null;
  reason: 'missing_or_invalid_fields' | 'invalid_action';
}

const log = createCategoryLogger('SkillEvolution');

/** Returns the valid suggestions of a model's answer, and adds the others to `rejected`. */
export function normalizeSuggestions(
  rawSuggestions: readonly unknown[],
  rejected: RejectedSuggestion[],
): ReviewedSuggestion[] {
  return rawSuggestions.flatMap((raw) => {
    const fields = isRecord(raw) ? raw : {};
    const [skillName, action, summary, rationale] = [
      fields.skillName,
      fields.action,
      fields.summary,
      fields.rationale,
    ].map((value) => (typeof value === 'string' ? value.trim() : '')) as [
      string,
      string,
      string,
      string,
    ];
    const confidence = toNumber(fields.confidence);
    const reject = (reason: RejectedSuggestion['reason']): [] => {
      rejected.push({ skillName: skillName || null, action: action || null, reason });
      return [];
    };
    if (!skillName || !action || !summary || !Number.isFinite(confidence)) {
      return reject('missing_or_invalid_fields');
    }
    if (action !== 'create' && action !== 'update') return reject('invalid_action');
    return [{ skillName, action, summary, confidence, ...(rationale && { rationale }) }];
  });
}

/** Keeps the most confident suggestion for each skill and action, and the later one of equals. */
export function dedupSuggestionsInBatch(
  suggestions: readonly ReviewedSuggestion[],
  subChatId: string,
  reviewId: string,
): ReviewedSuggestion[] {
  const kept = new Map<string, ReviewedSuggestion>();
  for (const suggestion of suggestions) {
    const key = `${suggestion.skillName}::${suggestion.action}`;
    const earlier = kept.get(key);
    if (!earlier || suggestion.confidence >= earlier.confidence) kept.set(key, suggestion);
  }
  const duplicates = suggestions.length - kept.size;
  if (duplicates > 0) {
    log.warn('Duplicate skill suggestions in one review batch', {
      subChatId,
      reviewId,
      duplicates,
      before: suggestions.length,
      kept: kept.size,
    });
  }
  return [...kept.values()];
}

/** An absent or blank confidence is not zero. */
function toNumber(value: unknown): number {
  return typeof value === 'string' && value.trim() === ''
    ? Number.NaN
    : Number(value ?? Number.NaN);
}
