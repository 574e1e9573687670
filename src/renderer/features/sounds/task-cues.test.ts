import { expect, it } from 'vitest';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { followTaskCues, type TaskCue } from './task-cues.ts';

it.each([
  { states: ['working', 'idle', 'idle'], isWatched: false, cues: ['finished'] },
  { states: ['working', 'waiting', 'waiting', 'working'], isWatched: false, cues: ['attention'] },
  { states: ['working', 'failed', 'idle'], isWatched: false, cues: ['attention'] },
  { states: ['waiting'], isWatched: false, cues: [] },
  { states: ['working', 'idle'], isWatched: true, cues: [] },
])('plays $cues for $states, watched: $isWatched', ({ states, isWatched, cues }) => {
  const changed = new Emitter();
  const played: TaskCue[] = [];
  let content: SidebarContent | undefined;
  followTaskCues({
    sidebar: { subscribe: changed.on, getContent: () => content },
    queue: { enqueue: ({ kind }) => played.push(kind) },
    isWatched: () => isWatched,
  });
  for (const state of states) {
    content = { tasks: new Map([['task', { id: 'task', state }]]) } as unknown as SidebarContent;
    changed.emit();
  }
  expect(played).toEqual(cues);
});
