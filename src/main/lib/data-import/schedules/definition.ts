import { type CronPayload, parseCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import { CodedError } from '#shared/errors.ts';
import { parseCronPattern } from '#shared/scheduled-tasks/occurrences.ts';
import { parseSchedule, type Schedule } from '#shared/scheduled-tasks/schedule.ts';

/** Reports that a schedule of a source cannot be imported, while others can. */
export class ScheduledTaskImportItemError extends CodedError {
  constructor(message: string) {
    super('IMPORT_SCHEDULE_INVALID', { message });
  }
}

/** When a schedule runs, and what the agent is told then. */
interface ImportedDefinition extends Pick<CronPayload, 'message' | 'images'> {
  schedule: Schedule;
}

/** Returns the parsed definition of a schedule, or throws a `ScheduledTaskImportItemError`. */
export function assertScheduledTaskDefinition(
  scheduleJson: string,
  payloadJson: string,
): ImportedDefinition {
  const schedule = parseSchedule(scheduleJson);
  if (!schedule || !isWellFormed(schedule)) {
    throw new ScheduledTaskImportItemError('Scheduled task schedule is invalid');
  }
  const payload = parseCronPayload(payloadJson);
  if (payload?.kind !== 'agentTurn') {
    throw new ScheduledTaskImportItemError('Scheduled task payload is invalid');
  }
  return { schedule, message: payload.message, images: payload.images };
}

function isWellFormed(schedule: Schedule): boolean {
  if (schedule.kind === 'at') return !Number.isNaN(Date.parse(schedule.at));
  return schedule.kind === 'every' || parseCronPattern(schedule) !== undefined;
}
