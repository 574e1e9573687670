import * as z from 'zod';
import { normalizeAcpContentBlock, normalizePlanEntries } from './acp-content.ts';
import type { EngineCommand, EnginePlan } from './engine-content.ts';
import { type EngineEvent, engineEvent } from './engine-event.ts';
import {
  fieldsOf,
  lenient,
  metadataOf,
  readEach,
  textOf,
  withoutUndefined,
} from './wire-values.ts';

export type AcpUpdate = Record<string, unknown>;

export function handlePlanUpdate(update: AcpUpdate): EngineEvent[] {
  // The older "plan" update holds the entries of the session's only plan.
  const plan = readPlan(update.plan ?? { type: 'items', entries: update.entries });
  return plan ? [engineEvent('PlanUpdated', { plan, metadata: metadataOf(update) })] : [];
}

function readPlan(value: unknown): EnginePlan | undefined {
  const { type, planId, entries, uri, content } = fieldsOf(value);
  const common = { planId: textOf(planId) ?? 'default', metadata: metadataOf(value) };
  if (type === 'items')
    return { type: 'entries', ...common, entries: normalizePlanEntries(entries) };
  if (type === 'file' && typeof uri === 'string') return { type, ...common, uri };
  if (type === 'markdown' && typeof content === 'string') return { type, ...common, content };
  return undefined;
}

export function handleAvailableCommands(update: AcpUpdate): EngineEvent[] {
  const commands = readEach(update.availableCommands, (command): EngineCommand | undefined => {
    const { name, description, input } = fieldsOf(command);
    if (typeof name !== 'string') return undefined;
    return withoutUndefined({
      name,
      description: textOf(description) ?? '',
      inputHint: textOf(fieldsOf(input).hint),
      metadata: metadataOf(command),
    });
  });
  return [engineEvent('AvailableCommandsUpdated', { commands, metadata: metadataOf(update) })];
}

const count = lenient(z.number());
const usageSchema = z.object({
  used: count,
  size: count,
  tokensUsed: count,
  contextWindow: count,
  cost: lenient(z.object({ amount: count, currency: lenient(z.string()) })),
});

export function handleUsage(update: AcpUpdate): EngineEvent[] {
  const usage = usageSchema.parse(update);
  const known = withoutUndefined({
    used: usage.used ?? usage.tokensUsed,
    size: usage.size ?? usage.contextWindow,
    costAmount: usage.cost?.amount,
    costCurrency: usage.cost?.currency,
  });
  if (Object.keys(known).length === 0) {
    return [engineEvent('Custom', { name: 'acp_usage_update_malformed', data: update })];
  }
  const conflicts = (a?: number, b?: number) => a !== undefined && b !== undefined && a !== b;
  const metadata = {
    ...metadataOf(update),
    source: (usage.used ?? usage.size) === undefined ? 'legacy-token-names' : 'acp-v1',
    ...(conflicts(usage.used, usage.tokensUsed) && { usedFieldConflict: true }),
    ...(conflicts(usage.size, usage.contextWindow) && { sizeFieldConflict: true }),
  };
  const events: EngineEvent[] = [engineEvent('UsageUpdate', { ...known, metadata })];
  if ((known.used ?? known.size) !== undefined) {
    events.push(engineEvent('ContextUsage', { tokensUsed: known.used, contextWindow: known.size }));
  }
  return events;
}

export function handleCompactionUpdate(update: AcpUpdate): EngineEvent[] {
  const { summary } = update;
  const compactionId = textOf(update.compactionId) ?? '';
  const events: EngineEvent[] = [
    engineEvent('CompactionUpdated', {
      compactionId,
      status: textOf(update.status) ?? 'unknown',
      ...(summary === null && { summary }),
      ...(Array.isArray(summary) && { summary: readEach(summary, normalizeAcpContentBlock) }),
      ...('error' in update && { error: update.error }),
      ...('_meta' in update && { metadata: metadataOf(update) ?? null }),
    }),
  ];
  const blocks = readEach(summary, (block) =>
    normalizeAcpContentBlock(block) ? undefined : block,
  );
  if (blocks.length > 0) {
    const data = { compactionId, blocks };
    events.push(engineEvent('Custom', { name: 'acp_compaction_content_unknown', data }));
  }
  return events;
}
