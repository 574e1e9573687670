import type Database from 'better-sqlite3';
import * as z from 'zod';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type AgentInputItem,
  agentInputItemSchema,
  assertAgentInputContext,
} from '../response-model.ts';

export const sessionInputSchema = z.strictObject({
  inputId: z.string(),
  clientRequestId: z.string(),
  mode: z.enum(['steer', 'followup']),
  input: z.array(agentInputItemSchema),
  context: z.unknown().optional(),
  status: z.enum(['pending', 'submitted', 'failed', 'removed']),
  error: z.strictObject({ code: z.string(), message: z.string() }).optional(),
  revision: z.int().min(1),
  responseId: z.string().optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
});

/** What was sent to a session while its agent may be busy. */
export type SessionInput = z.infer<typeof sessionInputSchema>;

const storedInputSchema = z.object({
  value: sessionInputSchema,
  requestDigest: z.string(),
  scopeKey: z.string(),
  /** True for guidance that the agent has not read yet. */
  isUnread: z.boolean().optional(),
});
export type StoredInput = z.infer<typeof storedInputSchema>;

export interface SessionInputRequest {
  readonly clientRequestId: string;
  readonly mode: SessionInput['mode'];
  readonly input: readonly AgentInputItem[];
  readonly context?: unknown;
}

/** Returns the inputs that match. A damaged one is left out, so that the others stay usable. */
export function readStoredInputs(
  database: Database.Database,
  condition: string,
  ...values: unknown[]
): StoredInput[] {
  return database
    .prepare<unknown[], string>(`SELECT record_json FROM agent_session_inputs WHERE ${condition}`)
    .pluck()
    .all(...values)
    .flatMap((json) => storedInputSchema.safeParse(parseJson(json)).data ?? []);
}

export function digestOf({ mode, input, context }: SessionInputRequest): string {
  assertAgentInputContext(input, context);
  return canonicalJsonDigest({ mode, input, ...(context !== undefined && { context }) });
}

export function assertRevision(revision: number): void {
  if (Number.isSafeInteger(revision) && revision >= 1) return;
  const message = 'expectedRevision must be a positive integer';
  throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'expectedRevision' });
}

export function assertCurrentRevision({ revision }: SessionInput, expectedRevision: number): void {
  if (revision === expectedRevision) return;
  throw new AgentCapabilityError('REVISION_CONFLICT', 'Session input revision changed');
}

export function assertPending(input: SessionInput, expectedRevision: number): void {
  if (input.status !== 'pending') {
    const message = 'Only pending inputs can be changed or dispatched';
    throw new AgentCapabilityError('INPUT_NOT_PENDING', message);
  }
  assertRevision(expectedRevision);
  assertCurrentRevision(input, expectedRevision);
}
