import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type { EngineMetadata } from '../events/engine-content.ts';
import {
  fieldsOf,
  filledText,
  lenient,
  readEach,
  textOf,
  withoutUndefined,
} from '../events/wire-values.ts';

export type CompactionOutcome = 'completed' | 'cancelled' | 'blocked' | 'failed';

const cancelledReasons = new Set<unknown>(['cancelled', 'canceled', 'interrupted', 'aborted']);
const nothingToCompact = 'Compaction returned no result (status=7).';

/** Returns how a compaction ended, given the result of its turn. */
export function readZezeziziCompactionOutcome(result: object): CompactionOutcome {
  const fields = fieldsOf(result);
  const reasons = readEach([fields.terminal_reason, fields.stop_reason], textOf);
  const errors = readEach(fields.errors, textOf);
  if (reasons.some((reason) => cancelledReasons.has(reason))) return 'cancelled';
  const mentionsCancel = [...reasons, ...errors].some((text) =>
    /cancel|interrupt|abort/i.test(text),
  );
  if (typeof fields.error_code !== 'number' && mentionsCancel) return 'cancelled';
  if (fields.is_error !== true && (textOf(fields.subtype) ?? 'success') === 'success')
    return 'completed';
  const message = errors.find((text) => text.trim()) ?? fields.result;
  return fields.error_code === 500 && message === nothingToCompact ? 'blocked' : 'failed';
}

const goalSchema = z
  .object({
    id: filledText,
    objective: filledText,
    status: z.enum(['active', 'paused', 'blocked', 'completed', 'cancelled']),
    turns_used: z.number(),
    max_turns: lenient(z.number()),
    time_used_seconds: z.number(),
    credits_budget: lenient(z.number()),
    credits_used: lenient(z.number()),
    created_at: z.number(),
    updated_at: z.number(),
  })
  .transform((raw) =>
    withoutUndefined({
      id: raw.id,
      objective: raw.objective,
      status: raw.status,
      turnsUsed: raw.turns_used,
      maxTurns: raw.max_turns,
      timeUsedSeconds: raw.time_used_seconds,
      creditsBudget: raw.credits_budget,
      creditsUsed: raw.credits_used,
      createdAt: raw.created_at,
      updatedAt: raw.updated_at,
    }),
  );

/** An objective that an engine pursues over several turns. */
export type EngineGoal = z.output<typeof goalSchema>;

export function normalizeZezeziziGoal(raw: unknown): EngineGoal | null {
  return goalSchema.safeParse(raw).data ?? null;
}

/** Describes the sub-agent that a tool call starts. Returns undefined for any other tool. */
export function toZezeziziChildRun(toolName: string, input: unknown) {
  if (toolName !== 'Agent' && toolName !== 'Task') return undefined;
  const fields = fieldsOf(input);
  const names = readEach([fields.subagent_type, fields.agent_type, fields.name], textOf);
  return withoutUndefined({
    name: names.map((name) => name.trim()).find(Boolean) ?? toolName,
    launcherKind: toolName === 'Agent' ? 'agent' : 'task',
    subagentType: textOf(fields.subagent_type),
    prompt: textOf(fields.prompt),
    description: textOf(fields.description),
    depth: 1,
  });
}

export function taskMetadata(notification: object, taskId: string, source: string): EngineMetadata {
  const fields = fieldsOf(notification);
  const tools = readEach(fields.tools, textOf);
  return withoutUndefined({
    source,
    taskId,
    taskType: textOf(fields.task_type),
    workflowName: textOf(fields.workflow_name),
    prompt: textOf(fields.prompt),
    tools: tools.length > 0 ? tools : undefined,
    lastToolName: textOf(fields.last_tool_name),
    summary: textOf(fields.summary),
    outputFile: textOf(fields.output_file),
    usage: isRecord(fields.usage) ? { ...fields.usage } : undefined,
  });
}
