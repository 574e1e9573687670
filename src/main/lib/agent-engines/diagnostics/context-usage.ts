import {
  type ContextUsageSnapshot,
  normalizeContextUsageCost,
  normalizeContextUsageRuntimeScope,
} from '#main/lib/data/chats/context-usage.ts';
import { readModelExecutionRouteV2 } from '#shared/models/session-route.ts';

interface UsageReport {
  usedTokens?: number;
  contextWindow?: number;
  costAmount?: number;
  costCurrency?: string;
  model?: string;
  metadata?: Record<string, unknown>;
  observedAt: number;
}

const isCount = (value: number | undefined): boolean => Number.isFinite(value) && value! >= 0;
const clampShare = (share: number): number => Math.min(1, Math.max(0, share));

/** Converts an engine's usage report. Returns null if it is malformed or says nothing. */
export function createEngineContextUsageSnapshot(report: UsageReport): ContextUsageSnapshot | null {
  const { usedTokens, contextWindow, metadata } = report;
  const totalTokens = usedTokens ?? 0;
  const maxTokens = contextWindow ?? 0;
  if (!isCount(totalTokens) || !isCount(maxTokens) || contextWindow === 0) return null;
  const cost = normalizeContextUsageCost({
    amount: report.costAmount,
    currency: report.costCurrency,
  });
  if ((usedTokens ?? contextWindow ?? cost?.amount) === undefined) return null;
  const model = report.model?.trim();
  return {
    percentage: maxTokens > 0 ? clampShare(totalTokens / maxTokens) : 0,
    totalTokens,
    maxTokens,
    ...(model && { model }),
    ...(cost && { cost }),
    ...(metadata && { usageMetadata: structuredClone(metadata) }),
    categories: [],
    gridRows: [],
    memoryFiles: [],
    mcpTools: [],
    agents: [],
    updatedAt: report.observedAt,
  };
}

/** Returns the snapshot without its invalid optional fields, or null if its counts are invalid. */
export function normalizeContextUsageSnapshot(
  snapshot: ContextUsageSnapshot,
): ContextUsageSnapshot | null {
  const { percentage = NaN, updatedAt, version: _, cost, route, runtimeScope, ...rest } = snapshot;
  if (!Number.isFinite(percentage) || !isCount(rest.totalTokens) || !isCount(rest.maxTokens)) {
    return null;
  }
  const validCost = normalizeContextUsageCost(cost);
  const validRoute = readModelExecutionRouteV2(route);
  const validScope = normalizeContextUsageRuntimeScope(runtimeScope);
  return {
    ...rest,
    percentage: clampShare(percentage),
    updatedAt: Number.isFinite(updatedAt) ? updatedAt : Date.now(),
    ...(validCost && { cost: validCost }),
    ...(validRoute && { version: 2, route: validRoute }),
    ...(validScope && { runtimeScope: validScope }),
  };
}
