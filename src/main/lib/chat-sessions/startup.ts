import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'chatSessions',
    phase: 'core',
    wokenBy: 'row: an unfinished answer or an unread mark',
    after: ['accounts', 'interruptedTurns'],
    start: async () => (await import('./start.ts')).startChatSessions(),
  },
  {
    name: 'webSearchRules',
    phase: 'core',
    wokenBy: 'call: a turn that can search the web',
    after: ['delegationRules'],
    start: async () => (await import('./start.ts')).startWebSearchRules(),
  },
  {
    name: 'turnAwareness',
    phase: 'core',
    wokenBy: 'call: a turn and its memory',
    after: ['memory'],
    start: async () => (await import('./awareness/start.ts')).startTurnAwareness(),
  },
  {
    name: 'promptSuggestions',
    phase: 'core',
    wokenBy: 'event: the end of a turn',
    after: ['chatSessions'],
    start: async () =>
      (await import('./prompt-suggestions/prompt-suggestions.ts')).startPromptSuggestions(),
  },
  {
    name: 'incompleteChats',
    phase: 'core',
    wokenBy: 'row: an unfinished fork or deletion',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startChatCleanup(),
  },
  {
    name: 'localModelTurns',
    phase: 'turn',
    wokenBy: 'call: a turn on the model of this device',
    start: async () => (await import('./local-inference/start.ts')).startLocalModelTurns(),
  },
  {
    name: 'localModelRelease',
    phase: 'post-window',
    wokenBy: 'event: an archived or deleted task',
    start: async () =>
      (await import('./local-inference/start.ts')).releaseLocalModelOfRemovedChats(),
  },
  {
    name: 'waitingInputs',
    phase: 'post-window',
    wokenBy: 'row: a waiting input',
    // Scheduled tasks restrict what their own turns may do.
    after: ['chatSessions', 'cronScheduler'],
    start: async () => (await import('./start.ts')).resumeWaitingInputs(),
  },
];
