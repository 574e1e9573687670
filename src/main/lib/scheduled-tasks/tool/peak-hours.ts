import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { listNextRuns, parseCronPattern } from '#shared/scheduled-tasks/occurrences.ts';
import type { CronSchedule, Schedule } from '#shared/scheduled-tasks/schedule.ts';

const peakNotice = {
  code: 'scheduled_task_high_peak',
  message:
    'The selected schedule includes peak hours. The task may be queued during peak hours; this does not affect ' +
    'the successful creation of the task.',
} as const;

const peakHours = [8, 9, 10];
const peakMinutes = [0, 30];
const MAX_CALENDAR_OCCURRENCES = 64;

export interface PeakNoticeDeps {
  /** Returns whether the signed-in account's plan lets its runs be queued behind others. */
  isSubjectToQueueing: () => boolean;
  log: CategoryLogger;
}

/** Returns the notice that a new task may be queued. It never throws, because the task has been created. */
export function getCronCreationNotice(
  schedule: Schedule,
  now: number,
  { isSubjectToQueueing, log }: PeakNoticeDeps,
): typeof peakNotice | undefined {
  try {
    return isSubjectToQueueing() && includesPeakHours(schedule, now) ? peakNotice : undefined;
  } catch (error) {
    const message =
      'Skipped cron creation notice because account or schedule information was unavailable';
    log.warn(message, { error: errorMessage(error) });
    return undefined;
  }
}

function includesPeakHours(schedule: Schedule, now: number): boolean {
  if (schedule.kind === 'every') return false;
  if (schedule.kind === 'at') return listNextRuns(schedule, 1, now).some((at) => isPeakDate(at));
  const probe = toPeakProbe(schedule);
  const runs = probe ? listNextRuns(probe, MAX_CALENDAR_OCCURRENCES, now) : [];
  return runs.some((at) => isPeakDate(at, schedule.tz));
}

/** Narrows the schedule to one peak time of day, so that few steps tell whether it ever falls on a workday. */
function toPeakProbe(schedule: CronSchedule): CronSchedule | undefined {
  const pattern = parseCronPattern(schedule);
  const hour = peakHours.findLast((candidate) => pattern?.hour[candidate]);
  const minute = peakMinutes.findLast((candidate) => pattern?.minute[candidate]);
  if (!pattern?.second[0] || hour === undefined || minute === undefined) return undefined;
  const fields = schedule.expr.trim().split(/\s+/);
  const days = fields.slice(fields.length === 5 ? 2 : 3);
  return { ...schedule, expr: [0, minute, hour, ...days].join(' ') };
}

function isPeakDate(instant: number, timeZone?: string): boolean {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone: timeZone || undefined,
    weekday: 'short',
    hourCycle: 'h23',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  });
  const { weekday, hour, minute, second } = Object.fromEntries(
    format.formatToParts(instant).map(({ type, value }) => [type, value]),
  );
  const isPeakTime = peakHours.includes(Number(hour)) && peakMinutes.includes(Number(minute));
  return weekday !== 'Sat' && weekday !== 'Sun' && isPeakTime && Number(second) === 0;
}
