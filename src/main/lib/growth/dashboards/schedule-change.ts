import path from 'node:path';
import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { dashboardIdSchema } from '#shared/growth/dashboards/dashboard-id.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { ECOMMERCE_SESSION_NAMESPACE } from '../edition.ts';
import type { DashboardConversation } from './storage/types.ts';

/** A scheduled task, as far as dashboards are concerned. */
export interface RefreshTask {
  id: string;
  sessionNamespace: string;
  message: string;
  enabled: boolean;
  schedule: Schedule | null;
  /** The folders that a run works in. */
  directories: readonly string[];
}

/** What was known about a dashboard's schedule before an agent changed it. */
export interface DashboardScheduleSnapshot {
  id: string;
  taskId: string | null;
  /** A task's configuration as text, or a marker for a task that is gone or serves something else. */
  configuration: string;
  source: DashboardConversation | null;
  artifactFingerprint?: string;
  scheduleIndependentFingerprint?: string;
}

export type ObservedSchedule = Pick<DashboardScheduleSnapshot, 'taskId' | 'configuration'>;

const maxReceiptDepth = 5;

/** Returns whether a task refreshes the dashboard: its message names the id, and nothing longer that contains it. */
export function targetsDashboard(
  {
    sessionNamespace,
    message,
    directories,
  }: Pick<RefreshTask, 'sessionNamespace' | 'message' | 'directories'>,
  id: string,
  folder?: { directory: string; sharedRoot: string },
): boolean {
  if (!dashboardIdSchema.safeParse(id).success) return false;
  if (sessionNamespace !== ECOMMERCE_SESSION_NAMESPACE) return false;
  if (!new RegExp(`(?<![\\w-])${id}(?![\\w-])`).test(message)) return false;
  if (!folder) return true;
  const [only, ...others] = directories;
  if (only === undefined || others.length > 0 || !path.isAbsolute(only)) return false;
  return [folder.directory, path.join(folder.sharedRoot, id)]
    .map((each) => path.normalize(each))
    .includes(path.normalize(only));
}

/** Returns what an agent can change about a task's schedule, as comparable text. */
export function toConfiguration({ id, enabled, schedule }: RefreshTask): string {
  return JSON.stringify([id, enabled, ...toTail(schedule)]);
}

export function toMarker(kind: 'missing' | 'retargeted', taskId: string | null): string {
  return JSON.stringify([kind, taskId]);
}

function toTail(schedule: unknown): unknown[] {
  const { kind, at, everyMs, expr, tz } = isRecord(schedule) ? schedule : {};
  const words = typeof expr === 'string' ? expr.trim().replace(/\s+/g, ' ') : null;
  return [kind ?? null, at ?? null, everyMs ?? null, words, tz ?? null];
}

/** Returns the success record in a scheduled-task tool's result, however the engine has wrapped it. */
export function receipt(result: unknown, depth = 0): Record<string, unknown> | undefined {
  if (depth > maxReceiptDepth) return undefined;
  if (typeof result === 'string') {
    const parsed = parseJson(result);
    return parsed === undefined ? undefined : receipt(parsed, depth + 1);
  }
  if (!isRecord(result) || result.isError === true) return undefined;
  if (result.success === true || result.status === 'deleted') return result;
  if (!Array.isArray(result.content)) return undefined;
  for (const block of result.content as unknown[]) {
    if (!isRecord(block) || block.type !== 'text' || typeof block.text !== 'string') continue;
    const found = receipt(block.text, depth + 1);
    if (found) return found;
  }
  return undefined;
}

export const scheduleMutationSchema = z.object({
  action: z.enum(['add', 'update', 'remove', 'enable', 'disable']),
  job: z.record(z.string(), z.unknown()).optional(),
  patch: z.record(z.string(), z.unknown()).optional(),
});
export type ScheduleMutation = z.infer<typeof scheduleMutationSchema>;

/** Returns whether the observed schedule shows what the agent was to change. */
export function matchesMutation(
  { action, job, patch }: ScheduleMutation,
  before: ObservedSchedule,
  after: ObservedSchedule,
): boolean {
  if (action === 'remove') return after.configuration === toMarker('missing', after.taskId);
  const prepared = parseJson(before.configuration);
  const observed = parseJson(after.configuration);
  if (prepared === undefined || !Array.isArray(observed)) return false;
  const [taskId, isEnabled, ...tail] = observed as unknown[];
  if (observed.length !== 7 || taskId !== after.taskId) return false;
  const isSameTail = (other: unknown[]): boolean => JSON.stringify(tail) === JSON.stringify(other);
  if (action === 'enable' || action === 'disable') {
    if (!Array.isArray(prepared)) return false;
    return isEnabled === (action === 'enable') && isSameTail(prepared.slice(2) as unknown[]);
  }
  const definition = action === 'add' ? job : patch;
  if (!isRecord(definition?.schedule)) return false;
  const wasEnabled: unknown = Array.isArray(prepared) ? prepared[1] : undefined;
  const expected = action === 'add' ? (definition.enabled ?? true) : wasEnabled;
  return isEnabled === expected && isSameTail(toTail(definition.schedule));
}
