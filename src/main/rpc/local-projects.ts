import {
  archiveLocalProjectChats,
  createLocalProject,
  getLocalProjectArchiveActionImpact,
  listLocalProjects,
  setLocalProjectPinned,
  updateLocalProject,
} from '#main/lib/data/projects/local-projects.ts';
import { readProjectFolders } from '#main/lib/data/projects/project-folders.ts';
import { requireLocalProject } from '#main/lib/data/projects/project-records.ts';
import { watchBranches } from '#main/lib/data/projects/watch-branches.ts';
import { moveTaskToLocalProject } from '#main/lib/data/sidebar/operations/task-moves.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import {
  newProjectSchema,
  projectEditSchema,
  projectSchema,
} from '#shared/sidebar/project-records.ts';
import {
  projectPinAtRevisionSchema,
  taskProjectMoveSchema,
} from '#shared/sidebar/sidebar-requests.ts';
import { callLocalProjectService } from './project-errors.ts';
import { identityProcedure, router } from './trpc.ts';

const onProject = identityProcedure.input(projectSchema);

/** The projects of the sidebar. See `src/shared/sidebar/README.md` for how pages use them. */
export const localProjectProcedures = router({
  list: identityProcedure.query(() => listLocalProjects()),
  create: identityProcedure
    .input(newProjectSchema)
    .mutation(({ input }) => callLocalProjectService(() => createLocalProject(input))),
  update: identityProcedure
    .input(projectEditSchema)
    .mutation(({ input }) => callLocalProjectService(() => updateLocalProject(input))),
  delete: onProject.mutation(({ input }) =>
    callLocalProjectService(() => getScheduledTasks().cronService.deleteProject(input.id)),
  ),
  getFolders: onProject.query(({ input }) =>
    readProjectFolders(requireLocalProject(input.id).rootPaths),
  ),
  watchBranches: onProject.subscription(({ input, signal }) =>
    watchBranches(requireLocalProject(input.id).rootPaths, signal),
  ),
  setPinned: identityProcedure
    .input(projectPinAtRevisionSchema)
    .mutation(({ input }) => callLocalProjectService(() => setLocalProjectPinned(input))),
  moveTaskToProject: identityProcedure
    .input(taskProjectMoveSchema)
    .mutation(({ input }) => callLocalProjectService(() => moveTaskToLocalProject(input))),
  getArchiveImpact: onProject.query(({ input }) =>
    callLocalProjectService(() => getLocalProjectArchiveActionImpact(input.id)),
  ),
  archiveTasks: onProject.mutation(({ input }) =>
    callLocalProjectService(() => archiveLocalProjectChats(input.id)),
  ),
});
