import { eq } from 'drizzle-orm';
import * as z from 'zod';
import type { ContextUsage } from '#platform/agent-sdk/context-usage.ts';
import { isRecord } from '#shared/json.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { getDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { defineSubChatField, updateSubChatFields } from './core/define-chat-field.ts';
import { subChats } from './schema.ts';

const runtimeScopeSchema = z.object({
  hostSessionId: z.string(),
  runtimeEpochId: z.string(),
  harnessId: z.string(),
  harnessSessionId: z.string(),
});

/** The engine's latest report on how the conversation's context window is used. */
export interface ContextUsageSnapshot extends Partial<ContextUsage> {
  cost?: { amount?: number; currency?: string };
  usageMetadata?: Record<string, unknown>;
  /** The model that the numbers belong to. It comes together with `version`. */
  route?: ModelExecutionRouteV2;
  version?: 2;
  messageBreakdown?: { attachmentsByType?: unknown[]; toolCallsByType?: unknown[] };
  /** The engine session that the numbers belong to. A new session counts from zero. */
  runtimeScope?: z.infer<typeof runtimeScopeSchema>;
  updatedAt: number;
}

const contextUsageSnapshot = defineSubChatField({
  name: 'contextUsageSnapshot',
  schema: z.custom<ContextUsageSnapshot>(isRecord),
  sync: false,
});

/** Returns the stored snapshot, unchecked, or undefined if the conversation has none. */
export function readSubChatContextUsageSnapshot(
  subChatId: string,
): ContextUsageSnapshot | undefined {
  assertSubChatIdentityAccess(subChatId);
  const isThis = eq(subChats.id, subChatId);
  const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(isThis).get();
  return contextUsageSnapshot.read(row);
}

/** Stores the snapshot with the conversation, so that it can be shown while no engine session is open. */
export function updateSubChatContextUsageSnapshot(
  subChatId: string,
  snapshot: ContextUsageSnapshot,
): void {
  assertSubChatIdentityAccess(subChatId);
  updateSubChatFields(subChatId, (fields) => {
    const stored = fields.get(contextUsageSnapshot);
    const merged = stored ? mergeContextUsageSnapshotDetails(stored, snapshot) : snapshot;
    fields.set(contextUsageSnapshot, merged);
  });
}

/** Keeps the stored window details when the new snapshot has none. */
function mergeContextUsageSnapshotDetails(
  stored: ContextUsageSnapshot,
  next: ContextUsageSnapshot,
): ContextUsageSnapshot {
  if (hasContextWindowDetails(next)) return next;
  const { cost = stored.cost, runtimeScope = stored.runtimeScope, updatedAt } = next;
  return { ...stored, cost, runtimeScope, updatedAt };
}

/** Returns whether the snapshot says anything about the contents of the context window. */
export function hasContextWindowDetails(snapshot: Partial<ContextUsageSnapshot>): boolean {
  const { totalTokens = 0, maxTokens = 0, categories, gridRows, skills } = snapshot;
  const { memoryFiles, mcpTools, agents, messageBreakdown } = snapshot;
  const lists = [
    memoryFiles,
    mcpTools,
    agents,
    skills?.skillFrontmatter,
    messageBreakdown?.attachmentsByType,
    messageBreakdown?.toolCallsByType,
  ];
  return (
    Math.max(totalTokens, maxTokens, skills?.totalSkills ?? 0) > 0 ||
    categories?.some(({ tokens }) => tokens > 0) === true ||
    gridRows?.flat().some(({ isFilled, categoryName }) => isFilled && categoryName) === true ||
    lists.some((list) => list?.length)
  );
}

/** Returns the valid members of an engine's cost report, or undefined if there are none. */
export function normalizeContextUsageCost(value: unknown): ContextUsageSnapshot['cost'] {
  if (!isRecord(value)) return undefined;
  const { amount, currency } = value;
  const cost: ContextUsageSnapshot['cost'] = {};
  if (typeof amount === 'number' && Number.isFinite(amount) && amount >= 0) cost.amount = amount;
  if (typeof currency === 'string' && currency.trim()) {
    cost.currency = currency.trim().toUpperCase();
  }
  return Object.keys(cost).length > 0 ? cost : undefined;
}

/** Returns the scope only if all four ids are present, because fewer could match several sessions. */
export function normalizeContextUsageRuntimeScope(
  value: unknown,
): ContextUsageSnapshot['runtimeScope'] {
  return runtimeScopeSchema.safeParse(value).data;
}
