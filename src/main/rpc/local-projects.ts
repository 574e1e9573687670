import {
  archiveLocalProjectChats,
  createLocalProject,
  deleteLocalProject,
  getLocalProjectArchiveActionImpact,
  listLocalProjects,
  requireLocalProject,
  updateLocalProject,
} from '#main/lib/data/projects/local-projects.ts';
import { readProjectFolders } from '#main/lib/data/projects/project-folders.ts';
import {
  newProjectSchema,
  projectEditSchema,
  projectSchema,
} from '#shared/sidebar/project-records.ts';
import { identityProcedure, router } from './trpc.ts';

const onProject = identityProcedure.input(projectSchema);

/** The projects of the sidebar. How pages use it: `src/shared/sidebar/README.md`. */
export const localProjectProcedures = router({
  list: identityProcedure.query(() => listLocalProjects()),
  create: identityProcedure
    .input(newProjectSchema)
    .mutation(({ input }) => createLocalProject(input)),
  update: identityProcedure
    .input(projectEditSchema)
    .mutation(({ input }) => updateLocalProject(input)),
  delete: onProject.mutation(({ input }) => deleteLocalProject(input.id)),
  getFolders: onProject.query(({ input }) =>
    readProjectFolders(requireLocalProject(input.id).rootPaths),
  ),
  getArchiveImpact: onProject.query(({ input }) => getLocalProjectArchiveActionImpact(input.id)),
  archiveTasks: onProject.mutation(({ input }) => archiveLocalProjectChats(input.id)),
});
