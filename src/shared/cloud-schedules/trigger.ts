import * as z from 'zod';
import type { Schedule } from '../scheduled-tasks/schedule.ts';

const nanosecondsPerMillisecond = 1_000_000n;

/** Says when a task in the background runs. */
export const schedulerTriggerSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('at'), fire: z.iso.datetime({ offset: true }) }),
  z.object({
    kind: z.literal('every'),
    intervalNs: z.bigint().positive(),
    /** The first run is one interval later. */
    startFrom: z.iso.datetime({ offset: true }),
  }),
  z.object({ kind: z.literal('cron'), expr: z.string().max(256), tz: z.string().max(64) }),
]);
export type SchedulerTrigger = z.infer<typeof schedulerTriggerSchema>;

/** A 64-bit integer, as exact JSON has it. */
export const exactIntegerSchema = z
  .union([z.int(), z.bigint()])
  .transform(BigInt)
  .refine((value) => BigInt.asIntN(64, value) === value);

const wireTriggerSchema = z.discriminatedUnion('kind', [
  z.looseObject({ kind: z.literal('at'), spec: z.looseObject({ fire: z.string() }) }),
  z.looseObject({
    kind: z.literal('every'),
    spec: z.looseObject({ interval_ns: exactIntegerSchema, start_from: z.string() }),
  }),
  z.looseObject({
    kind: z.literal('cron'),
    spec: z.looseObject({ expr: z.string(), tz: z.string().default('') }),
  }),
]);

/** Returns undefined for a trigger of another kind or with invalid fields. */
export function readWireTrigger(value: unknown): SchedulerTrigger | undefined {
  const wire = wireTriggerSchema.safeParse(value).data;
  if (!wire) return undefined;
  const { kind, spec } = wire;
  const trigger =
    kind === 'every'
      ? { kind, intervalNs: spec.interval_ns, startFrom: spec.start_from }
      : { ...spec, kind };
  return schedulerTriggerSchema.safeParse(trigger).data;
}

/** Returns the fields of a trigger as schedules store them. */
export function toWireSpec(trigger: SchedulerTrigger): Record<string, unknown> {
  switch (trigger.kind) {
    case 'at':
      return { fire: trigger.fire };
    case 'every':
      return { interval_ns: trigger.intervalNs, start_from: trigger.startFrom };
    case 'cron':
      return { expr: trigger.expr, tz: trigger.tz };
  }
}

export function toSchedule(trigger: SchedulerTrigger): Schedule {
  switch (trigger.kind) {
    case 'at':
      return { kind: 'at', at: trigger.fire };
    case 'every':
      return {
        kind: 'every',
        everyMs: Number(trigger.intervalNs / nanosecondsPerMillisecond),
      };
    case 'cron':
      return { kind: 'cron', expr: trigger.expr, tz: trigger.tz || 'UTC' };
  }
}

/** An interval starts at `now`. A cron expression without a zone is meant for `ownZone`. */
export function toSchedulerTrigger(
  schedule: Schedule,
  { now, ownZone }: { now: Date; ownZone: string },
): SchedulerTrigger {
  switch (schedule.kind) {
    case 'at':
      return { kind: 'at', fire: new Date(schedule.at).toISOString() };
    case 'every':
      return {
        kind: 'every',
        intervalNs: toNanoseconds(schedule.everyMs),
        startFrom: now.toISOString(),
      };
    case 'cron':
      return { kind: 'cron', expr: schedule.expr, tz: schedule.tz || ownZone };
  }
}

export function toNanoseconds(milliseconds: number): bigint {
  return BigInt(milliseconds) * nanosecondsPerMillisecond;
}
