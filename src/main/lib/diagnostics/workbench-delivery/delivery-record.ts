import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';

const id = z.string().min(1);

const unitSchema = z.object({
  id: z.string(),
  path: z.string(),
  required: z.boolean(),
  state: z.enum(['valid', 'invalid', 'missing', 'unverified']),
  reasons: z.array(z.string()),
  /** False for a part of the result that is of no use without the others. */
  independentlyUsable: z.boolean().optional(),
});

const inspectionSchema = z.object({
  /** Where the list of units comes from. */
  scope: z.enum(['declared_task', 'workbench_subject', 'observed_outputs', 'unresolved']),
  requirementsKnown: z.boolean(),
  /** False if more units may follow. */
  closed: z.boolean(),
  units: z.array(unitSchema),
  /** Set if the turn had nothing to deliver. */
  activity: z.literal('non_delivery').optional(),
});

const recordSchema = z.object({
  version: z.literal(1),
  turnId: id,
  chatId: id,
  subChatId: id,
  workbenchId: id,
  attemptId: id,
  startedAtMs: z.number(),
  endedAtMs: z.number(),
  outcome: z.enum(['success', 'failed', 'cancelled', 'partial_success', 'pending']),
  inspection: inspectionSchema,
});

export type DeliveryInspection = z.infer<typeof inspectionSchema>;
/** Says whether a turn on a workbench has delivered what it was asked for. */
export type WorkbenchDeliveryRecord = z.infer<typeof recordSchema>;

export type CancellationSource = 'user' | 'system';
export type TurnOutcome = 'completed' | 'failed' | 'cancelled';

interface DeliveryFlags {
  cancellationSource?: CancellationSource;
  /** The turn has ended with a question to the user. */
  awaitingInput?: boolean;
  /** The user has refused the agent's last request. */
  rejected?: boolean;
}

const maxPaths = 200;
const maxPathLength = 4096;
const fileTools = new Set(['Write', 'Edit', 'MultiEdit']);

export function isWorkbenchDeliveryRecord(value: unknown): value is WorkbenchDeliveryRecord {
  return recordSchema.safeParse(value).success;
}

export function classifyWorkbenchDelivery(
  { activity, requirementsKnown, closed, units }: DeliveryInspection,
  turnOutcome: TurnOutcome,
  { cancellationSource, awaitingInput = false, rejected = false }: DeliveryFlags,
): WorkbenchDeliveryRecord['outcome'] {
  const isCancelled = turnOutcome === 'cancelled';
  if (isCancelled && cancellationSource === 'user') return 'cancelled';
  const isOpen = isCancelled || awaitingInput || rejected || activity === 'non_delivery';
  if (isOpen || !requirementsKnown) return 'pending';
  const required = units.filter((unit) => unit.required);
  const isUnverified = required.some(({ state }) => state === 'unverified');
  if (required.length === 0 || isUnverified || (!closed && turnOutcome !== 'failed')) {
    return 'pending';
  }
  const valid = required.filter(({ state }) => state === 'valid');
  if (valid.length === required.length) return 'success';
  const isUsable = valid.some(({ independentlyUsable }) => independentlyUsable !== false);
  return isUsable ? 'partial_success' : 'failed';
}

/** Returns the files that a tool call has written, as far as it says so. */
export function collectDeliveryMutationPaths({
  toolName,
  input,
  toolMetadata,
  toolDiffs = [],
}: Partial<Pick<ToolPart, 'toolName' | 'input' | 'toolMetadata' | 'toolDiffs'>>): string[] {
  const { kind, locations = [] } = toolMetadata ?? {};
  if (kind === 'delete' || kind === 'move') return [];
  const paths: unknown[] = toolDiffs.slice(0, maxPaths).map(({ path }) => path);
  if (kind === 'edit') paths.push(...locations.slice(0, maxPaths).map(({ path }) => path));
  if (fileTools.has(toolName ?? '') && isRecord(input)) paths.push(input.file_path);
  const usable = paths.filter(
    (path): path is string =>
      typeof path === 'string' && path.trim() !== '' && path.length <= maxPathLength,
  );
  return [...new Set(usable)].slice(0, maxPaths);
}
