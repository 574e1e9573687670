import * as z from 'zod';
import { getAgentConversations } from '#main/lib/apps/agents/presentation/new-conversations.ts';
import { watchSidebarTasks } from '#main/lib/apps/agents/presentation/sidebar-tasks.ts';
import { getNkappAdmission } from '#main/lib/apps/market/platform-gate.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { hasPendingPairings } from '#main/lib/im-channels/framework/pairing/has-pending-pairings.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import {
  listImChannelSidebar,
  watchImChannelSidebar,
} from '#main/lib/data/sidebar/im-channel-sidebar.ts';
import { setProjectPin } from '#main/lib/data/sidebar/operations/project-moves.ts';
import { searchChatsByContent } from '#main/lib/data/sidebar/operations/search-chats.ts';
import {
  moveEntry,
  moveProject,
  moveTask,
  setSidebarSort,
} from '#main/lib/data/sidebar/operations/sidebar-moves.ts';
import {
  listAgentTasks,
  listOrdinaryTasks,
  onAgentTasksChanged,
} from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { showTaskStates } from '#main/lib/data/sidebar/task-states.ts';
import { watchSidebar } from '#main/lib/data/sidebar/operations/watch-sidebar.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import {
  entryMoveSchema,
  projectMoveSchema,
  projectPinSchema,
  recentTasksSchema,
  sidebarSortSchema,
  taskMoveSchema,
  taskSearchSchema,
} from '#shared/sidebar/sidebar-requests.ts';
import { callLocalProjectService } from './project-errors.ts';
import { identityProcedure } from './trpc.ts';

const stateSources = () => ({
  sessions: getChatSessions().sessions,
  interactions: runtimeInteractionCoordinator,
  unread: getSessionUnread(),
});

/** The task lists of the `chats` router. See `src/shared/sidebar/README.md` for how pages use them. */
export const sidebarProcedures = {
  /** Streams the whole sidebar, most recently used tasks first, and then its changes. */
  listSidebar: identityProcedure.subscription(({ signal }) => watchSidebar(stateSources(), signal)),
  /** Lists the ordinary tasks, most recently used first. */
  listRecent: identityProcedure
    .input(recentTasksSchema)
    .query(({ input }) => showTaskStates(listOrdinaryTasks(input.limit), stateSources())),
  /** Lists the tasks that a message can mention. Older ones are found by searching. */
  listForMention: identityProcedure.query(() =>
    listOrdinaryTasks(1000).map(({ id, name }) => ({ id, name })),
  ),
  /** Lists the conversations of chat platforms with the tasks that were started from them. */
  listImChannelSidebar: identityProcedure
    .input(z.object({}))
    .query(() => listImChannelSidebar(stateSources())),
  /** Yields when that list should be read again. */
  imChannelSidebarChanges: identityProcedure.subscription(({ signal }) =>
    watchImChannelSidebar(signal),
  ),
  /** Yields the conversations of applications' agents by application, and again when they change. */
  agentTasks: identityProcedure.subscription(async function* ({ signal }) {
    // Most people have none, and the application platform need not start for them.
    if (listAgentTasks().size === 0) {
      const changes = eventStream<void>(onAgentTasksChanged, signal);
      yield [];
      for await (const _change of changes) if (listAgentTasks().size > 0) break;
    }
    yield* watchSidebarTasks(stateSources(), getNkappAdmission(), signal);
  }),
  /** Opens a conversation with the main agent of an application. A repeated request gets the same one. */
  startAgentTask: identityProcedure
    .input(z.object({ appId: z.string().min(1).max(255), requestId: z.uuid() }))
    .mutation(({ input }) => getAgentConversations().start(input.appId, input.requestId)),
  hasPendingPairings: identityProcedure.query(() => hasPendingPairings()),
  searchChatsByContent: identityProcedure
    .input(taskSearchSchema)
    .query(({ input }) => searchChatsByContent(input)),

  moveTask: identityProcedure
    .input(taskMoveSchema)
    .mutation(({ input }) => callLocalProjectService(() => moveTask(input))),
  moveProject: identityProcedure
    .input(projectMoveSchema)
    .mutation(({ input }) => callLocalProjectService(() => moveProject(input))),
  moveEntry: identityProcedure
    .input(entryMoveSchema)
    .mutation(({ input }) => callLocalProjectService(() => moveEntry(input))),
  setProjectPin: identityProcedure
    .input(projectPinSchema)
    .mutation(({ input }) => callLocalProjectService(() => setProjectPin(input))),
  setSidebarSort: identityProcedure
    .input(sidebarSortSchema)
    .mutation(({ input }) => callLocalProjectService(() => setSidebarSort(input))),
};
