export interface RunLogFilter {
  /** Says whether runs of scheduled tasks, of event automations or of both are shown. */
  kind: 'all' | 'event' | 'scheduled';
  automationId?: string;
  location: 'local' | 'cloud';
  taskId?: string;
  localProjectId?: string;
}

interface TaskOption {
  value: string;
  location: RunLogFilter['location'];
  taskId: string;
}

export const allValue = '__all__';

/** Returns the filter after the user has chosen `value` in the list of tasks. */
export function selectRunLogTaskFilter(
  filter: RunLogFilter,
  value: string,
  options: readonly TaskOption[],
): RunLogFilter {
  if (value === allValue)
    return { kind: 'all', location: 'local', localProjectId: filter.localProjectId };
  if (value.startsWith('event/')) {
    return {
      ...filter,
      kind: 'event',
      automationId: value.slice('event/'.length),
      taskId: undefined,
    };
  }
  const scheduled = { ...filter, kind: 'scheduled', automationId: undefined } as const;
  const option = options.find((candidate) => candidate.value === value);
  if (option?.location === 'local')
    return { ...scheduled, location: 'local', taskId: option.taskId };
  const taskId = option?.taskId ?? /^cloud\/(.+)/.exec(value)?.[1];
  return taskId
    ? { ...scheduled, location: 'cloud', taskId, localProjectId: undefined }
    : scheduled;
}
