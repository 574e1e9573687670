import type { TaskRange, TaskRangeStats, TaskSelection } from '#shared/data-import/records.ts';
import type { ImportCandidate } from '../workflow/types.ts';

const dayMs = 24 * 60 * 60_000;
const rangeDays: Record<TaskRange, number> = {
  week: 7,
  month: 31,
  quarter: 92,
  year: 366,
  all: Infinity,
};

/** Returns the candidates that the user has chosen. Those without a time belong only to the whole range. */
export function selectTaskCandidates(
  candidates: readonly ImportCandidate[],
  selection: TaskSelection,
  now: Date,
): ImportCandidate[] {
  if (selection.mode === 'time') {
    return selectTaskCandidatesForRange(candidates, selection.range, now);
  }
  const projects = new Set(selection.projectIds);
  return candidates.filter(
    ({ scopeProjectId, excluded }) => !excluded && projects.has(scopeProjectId ?? ''),
  );
}

function selectTaskCandidatesForRange(
  candidates: readonly ImportCandidate[],
  range: TaskRange,
  now: Date,
): ImportCandidate[] {
  const start = now.getTime() - rangeDays[range] * dayMs;
  return candidates.filter(
    ({ taskRangeTimestamp = -Infinity, excluded }) => !excluded && taskRangeTimestamp >= start,
  );
}

/** Counts the tasks and schedules that a range would import. */
export function summarizeTaskCandidatesForRange(
  candidates: readonly ImportCandidate[],
  range: TaskRange,
  now: Date,
): TaskRangeStats {
  const selected = selectTaskCandidatesForRange(candidates, range, now);
  const tasks = selected.filter(({ entityType }) => entityType !== 'scheduled_run');
  return { range, taskCount: tasks.length };
}
