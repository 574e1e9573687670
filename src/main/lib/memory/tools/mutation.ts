import * as z from 'zod';
import {
  importanceSchema,
  type MemoryTarget,
  memoryTargetSchema,
} from '#shared/memory/memory-records.ts';
import type { AwarenessMutationLease } from '../mutation-lock.ts';
import type { CapacityRejection } from '../store/capacity-limits.ts';
import type { StoreResponse } from '../store/store-response.ts';
import type { MemoryWriter } from './write-description.ts';

/** The arguments of the write tool. */
export const memoryWriteSchema = z.object({
  action: z.enum(['add', 'replace', 'remove']),
  target: z.enum([...memoryTargetSchema.options, 'daily']),
  content: z
    .string()
    .optional()
    .describe('The sentence of the user to remember, or the complete daily note'),
  old_text: z
    .string()
    .optional()
    .describe('A part of the entry to replace or remove that no other entry contains'),
  importance: importanceSchema.optional(),
  title: z.string().optional().describe('What this task is about, for a daily note'),
});

export interface MemoryMutation {
  action: 'add' | 'replace' | 'remove';
  target: MemoryTarget | 'daily';
  content?: string;
  oldText?: string;
  importance?: z.infer<typeof importanceSchema>;
  /** The task whose daily note is written. It comes from the turn, never from the model. */
  chatId?: string;
  title?: string;
}

/** What the host knows about a write. Nothing of it comes from the model. */
export interface MemoryWriteContext {
  writer: MemoryWriter;
  subChatId?: string;
  /** The task whose content is being remembered. */
  sourceChatId?: string;
  /** Connects the writes of one review or reflection. */
  correlationId?: string;
  /** Identifies the tool call. A call that arrives twice is applied once. */
  operationId?: string;
  mutationLease?: AwarenessMutationLease;
  assertWriteAllowed?: () => void;
  /** Asks the user about a change that is not in their own words. Without it, such a change is refused. */
  confirm?: (change: EntryChange) => Promise<boolean>;
}

/** An entry that is added, replaced or, without new content, removed. */
export interface EntryChange {
  content?: string;
  replaced?: string;
}

export interface MutationResult {
  success: boolean;
  outcome: 'applied' | 'no_change' | 'rejected';
  target: MemoryMutation['target'];
  message?: string;
  error?: string;
  /** The beginnings of the entries that the given text fits. */
  matches?: string[];
  /** The day of a daily note. */
  date?: string;
  entryCount?: number;
  usage?: { bytes: number; limitBytes: number };
  capacityRejection?: CapacityRejection;
  idempotentReplay?: true;
}

export function toMutationResult(
  response: StoreResponse,
  state: Pick<MutationResult, 'entryCount' | 'usage'>,
): MutationResult {
  const { success, isChanged, target, message, error, matches, capacityRejection } = response;
  const outcome = success ? (isChanged ? 'applied' : 'no_change') : 'rejected';
  return { success, outcome, target, message, error, matches, capacityRejection, ...state };
}

/** Returns the answer to a call that has been carried out before. */
export function makeReplaySummary(record: MutationResult): MutationResult {
  const { success, outcome, target, entryCount, usage, capacityRejection, error, date } = record;
  return {
    success,
    outcome,
    target,
    message: success ? 'Operation already completed.' : 'Operation was already rejected.',
    entryCount,
    usage,
    ...(capacityRejection && { capacityRejection, error }),
    date,
    idempotentReplay: true,
  };
}
