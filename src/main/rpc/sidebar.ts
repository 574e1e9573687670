import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { identityCompletions } from '#main/lib/chat-sessions/fan-out/identity-completions.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { searchChatsByContent } from '#main/lib/data/sidebar/search-chats.ts';
import {
  moveProject,
  moveTask,
  setSidebarTaskSortPreferences,
} from '#main/lib/data/sidebar/sidebar-moves.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { showTaskStates } from '#main/lib/data/sidebar/task-states.ts';
import { watchSidebar } from '#main/lib/data/sidebar/watch-sidebar.ts';
import {
  projectMoveSchema,
  recentTasksSchema,
  sidebarSortSchema,
  taskMoveSchema,
  taskSearchSchema,
} from '#shared/sidebar/sidebar-requests.ts';
import { identityProcedure } from './trpc.ts';

const stateSources = () => ({
  sessions: getChatSessions().sessions,
  interactions: runtimeInteractionCoordinator,
  completions: identityCompletions,
});

/** The part of the `chats` router for lists of tasks. How pages use it: `src/shared/sidebar/README.md`. */
export const sidebarProcedures = {
  /** The whole sidebar, the last used tasks first, and then whatever changes in it. */
  listSidebar: identityProcedure.subscription(({ signal }) => watchSidebar(stateSources(), signal)),
  /** The last used first. */
  listRecent: identityProcedure
    .input(recentTasksSchema)
    .query(({ input }) => showTaskStates(listActiveTasks(input.limit), stateSources())),
  /** Those that a message may name. Older ones are found by a search. */
  listForMention: identityProcedure.query(() =>
    listActiveTasks(1000).map(({ id, name }) => ({ id, name })),
  ),
  searchChatsByContent: identityProcedure
    .input(taskSearchSchema)
    .query(({ input }) => searchChatsByContent(input)),

  moveTask: identityProcedure.input(taskMoveSchema).mutation(({ input }) => moveTask(input)),
  moveProject: identityProcedure
    .input(projectMoveSchema)
    .mutation(({ input }) => moveProject(input)),
  setSidebarSort: identityProcedure
    .input(sidebarSortSchema)
    .mutation(({ input }) => setSidebarTaskSortPreferences(input)),
};
