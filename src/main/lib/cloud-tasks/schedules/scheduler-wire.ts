import * as z from 'zod';
import { parseExactJson, toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import type {
  CloudExecution,
  CloudScheduledTask,
  SchedulerExecutionPage,
  SchedulerPage,
  SchedulerSessionPage,
} from '#shared/cloud-schedules/records.ts';
import {
  exactIntegerSchema,
  readWireTrigger,
  type SchedulerTrigger,
  toWireSpec,
} from '#shared/cloud-schedules/trigger.ts';
import { cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { isRecord } from '#shared/json.ts';
import { validItems } from '#shared/valid-items.ts';
import { SchedulerError } from './scheduler-error.ts';

const maxNesting = 64;
const forbiddenKeys = ['__proto__', 'prototype', 'constructor'];
const ownSpecFields: Readonly<Record<string, readonly string[]>> = {
  at: ['fire'],
  every: ['interval_ns', 'start_from'],
  cron: ['expr', 'tz'],
};
const volatileFields = ['updated_at', 'created_at', 'next_fire', 'latest_execution'];

const timeSchema = z.iso.datetime({ offset: true });
const countSchema = exactIntegerSchema.refine((count) => count >= 0n);
const absent = <Value>(value: Value | null | undefined): Value | undefined => value ?? undefined;

const executionSchema = z.object({
  id: cloudIdSchema,
  task_id: cloudIdSchema,
  task_name: z.string().nullish(),
  scheduled_at: timeSchema,
  scheduled_time_ns: exactIntegerSchema,
  duration_ms: exactIntegerSchema.nullish(),
  status: z.string(),
  error_code: z.string().nullish(),
  missed_count: z.int().positive().nullish(),
  session_id: cloudIdSchema.nullish(),
});

const taskSchema = z.object({
  id: cloudIdSchema,
  name: z.string(),
  status: z.string(),
  trigger: z.unknown().optional(),
  target: z.unknown().optional(),
  schedule_by: z.unknown().optional(),
  next_fire: timeSchema.nullish(),
  latest_execution: executionSchema.nullish(),
});

/** The only kind of target that this application creates. */
const targetSchema = z.object({
  kind: z.literal('cloud_session'),
  payload: z.object({
    delivery_mode: z.literal('isolated'),
    prompt: z.string(),
    mode: z.string().nullish(),
    files: z.array(z.object({ file_name: z.string() })).nullish(),
  }),
});

const pagingSchema = z.object({
  page: z.int().min(1),
  size: z.int().min(1).max(100),
  total: countSchema.optional(),
  has_more: z.boolean().optional(),
  no_page: z.literal(false).optional(),
});

const listSchema = z.object({ items: z.array(z.unknown()), paging: pagingSchema });

const executionPageSchema = z.object({
  items: validItems(executionSchema),
  has_more: z.boolean(),
  next_cursor: z.string().min(1).nullish(),
});

const sessionPageSchema = z.object({
  items: z.array(
    z.object({
      session_id: cloudIdSchema,
      first_execution_at: timeSchema,
      latest_execution_at: timeSchema,
      execution_count: countSchema,
    }),
  ),
  page: z.object({
    offset: z.int().min(0),
    limit: z.int().min(1).max(100),
    total: countSchema,
    has_more: z.boolean(),
  }),
});

/** Parses an answer of the scheduler, whose integers can exceed the exact range of a number. */
export function parseSchedulerJson(text: string): unknown {
  validateJsonKeys(text);
  try {
    return parseExactJson(text);
  } catch {
    throw unsupported();
  }
}

/** Refuses JSON that parsers read differently: repeated keys, those of prototypes, and deep nesting. */
export function validateJsonKeys(text: string): void {
  /** The keys of each open record. A list has none. */
  const open: (Set<string> | undefined)[] = [];
  for (let index = 0; index < text.length; index++) {
    const character = text[index];
    if (character === '{' || character === '[') {
      open.push(character === '{' ? new Set() : undefined);
      if (open.length > maxNesting) throw unsupported();
    } else if (character === '}' || character === ']') open.pop();
    else if (character === '"') {
      const start = index;
      for (index++; index < text.length && text[index] !== '"'; index++)
        if (text[index] === '\\') index++;
      let next = index + 1;
      while (' \t\r\n'.includes(text[next] ?? '.')) next++;
      if (text[next] === ':') addKey(open.at(-1), text.slice(start, index + 1));
    }
  }
}

function addKey(keys: Set<string> | undefined, quoted: string): void {
  let key: unknown;
  try {
    key = JSON.parse(quoted);
  } catch {
    throw unsupported();
  }
  if (typeof key !== 'string' || !keys || keys.has(key) || forbiddenKeys.includes(key))
    throw unsupported();
  keys.add(key);
}

/** Keeps the fields of the previous trigger that this version does not know, and the start of an interval. */
export function schedulerTriggerToWire(
  trigger: SchedulerTrigger,
  previous?: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  const { kind } = trigger;
  const kept = isRecord(previous?.spec) ? { ...previous.spec } : {};
  if (previous && previous.kind !== kind)
    for (const field of ownSpecFields[String(previous.kind)] ?? []) delete kept[field];
  const spec = { ...kept, ...toWireSpec(trigger) };
  if (previous?.kind === 'every' && kind === 'every' && 'start_from' in kept)
    spec.start_from = kept.start_from;
  return { ...previous, kind, spec };
}

export function mapSchedulerTask(body: unknown): CloudScheduledTask {
  const { id, name, status, ...task } = decode(taskSchema, body);
  const target = targetSchema.safeParse(task.target).data?.payload;
  const trigger = readWireTrigger(task.trigger) ?? null;
  const latest = task.latest_execution && toExecution(task.latest_execution);
  return {
    id,
    name,
    status,
    trigger,
    prompt: target?.prompt ?? '',
    modeId: absent(target?.mode),
    fileNames: target?.files?.map((file) => file.file_name) ?? [],
    supported: target !== undefined && trigger !== null && task.schedule_by === 'cloud',
    nextFire: task.next_fire ?? null,
    latestExecution: latest ?? null,
  };
}

export function mapSchedulerList(
  body: unknown,
  page: number,
  size: number,
): SchedulerPage<CloudScheduledTask> {
  const { items, paging } = decode(listSchema, body);
  const { total, has_more: stated, no_page: noPage } = paging;
  if (paging.page !== page || paging.size !== size || items.length > size) throw unsupported();
  const counted = total === undefined ? undefined : BigInt(page) * BigInt(size) < total;
  const isEmptyEnd = noPage === false && items.length === 0 ? false : undefined;
  const hasMore = stated ?? counted ?? isEmptyEnd;
  if (hasMore === undefined || (counted !== undefined && hasMore !== counted)) throw unsupported();
  const totalCount = total === undefined ? {} : { totalCount: total };
  return { items: items.map(mapSchedulerTask), page, size, ...totalCount, hasMore };
}

export function mapSchedulerExecutions(body: unknown, limit: number): SchedulerExecutionPage {
  const page = decode(executionPageSchema, body);
  if (page.items.length > limit) throw unsupported();
  return {
    items: page.items.map(toExecution),
    hasMore: page.has_more,
    nextCursor: absent(page.next_cursor),
  };
}

export function mapSchedulerSessions(
  body: unknown,
  offset: number,
  limit: number,
): SchedulerSessionPage {
  const { items, page } = decode(sessionPageSchema, body);
  if (page.offset !== offset || page.limit !== limit || items.length > limit) throw unsupported();
  return {
    items: items.map((item) => ({
      sessionId: item.session_id,
      firstExecutionAt: item.first_execution_at,
      latestExecutionAt: item.latest_execution_at,
      executionCount: item.execution_count,
    })),
    offset,
    limit,
    totalCount: page.total,
    hasMore: page.has_more,
  };
}

/** Returns equal texts for two states of a task unless something has changed that its user decides. */
export function schedulerConfigurationFingerprint(task: unknown): string {
  if (!isRecord(task)) throw unsupported();
  const fields = Object.entries(task).filter(([name]) => !volatileFields.includes(name));
  return toExactJson(sortKeys(Object.fromEntries(fields)) as object);
}

function sortKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortKeys);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  return Object.fromEntries(names.map((name) => [name, sortKeys(value[name])]));
}

function toExecution(execution: z.infer<typeof executionSchema>): CloudExecution {
  return {
    id: execution.id,
    taskId: execution.task_id,
    taskName: execution.task_name ?? '',
    scheduledAt: execution.scheduled_at,
    scheduledTimeNs: String(execution.scheduled_time_ns),
    durationMs: absent(execution.duration_ms)?.toString(),
    status: execution.status,
    errorCode: absent(execution.error_code),
    missedCount: absent(execution.missed_count),
    sessionId: absent(execution.session_id),
  };
}

function decode<Value>(schema: z.ZodType<Value>, body: unknown): Value {
  const decoded = schema.safeParse(body);
  if (!decoded.success) throw unsupported();
  return decoded.data;
}

function unsupported(): SchedulerError {
  return new SchedulerError('PROTOCOL_UNSUPPORTED');
}
