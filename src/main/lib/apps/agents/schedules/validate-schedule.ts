import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isRecord } from '#shared/json.ts';
import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import { type Schedule, scheduleSchema } from '#shared/scheduled-tasks/schedule.ts';

const problems: Readonly<Record<string, string>> = {
  at: 'One-time schedule requires a timestamp with timezone',
  every: 'Interval is outside the supported range',
  cron: 'Use a five-field cron expression and explicit timezone',
} satisfies Record<Schedule['kind'], string>;

/** Returns the schedule that an application asks for. Throws `INVALID_INPUT` unless it has a run after `now`. */
export function validateAppSchedule(value: unknown, now = Date.now()): Schedule {
  const { data: schedule } = scheduleSchema.safeParse(value);
  const problem = schedule && findScheduleProblem(schedule, now);
  if (problem === 'zone') throw invalid('Invalid schedule timezone');
  const isValid = schedule && (!problem || problem === 'never') && isExplicit(schedule);
  const message = isRecord(value) ? problems[String(value.kind)] : undefined;
  if (!isValid && message) throw invalid(message);
  if (!schedule || problem) throw invalid('Schedule has no future occurrence');
  return schedule;
}

/** Tests that the schedule does not depend on the time zone of this computer. */
function isExplicit(schedule: Schedule): boolean {
  switch (schedule.kind) {
    case 'at':
      return /(?:z|[+-]\d{2}:\d{2})$/i.test(schedule.at) && !Number.isNaN(Date.parse(schedule.at));
    case 'every':
      return true;
    case 'cron':
      return Boolean(schedule.tz) && schedule.expr.trim().split(/\s+/).length === 5;
  }
}

function invalid(message: string): AgentCapabilityError {
  return new AgentCapabilityError('INVALID_INPUT', message);
}
