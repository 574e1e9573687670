import { atom, useAtom } from 'jotai';
import { lazy, Suspense, useEffect } from 'react';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

const ProjectDialog = lazy(() => import('./project-dialog.tsx'));

/** Set while the dialog is open. `project` is missing when a new one is being created. */
export const editedProjectAtom = atom<{ project?: SidebarProject } | undefined>(undefined);

export function ProjectDialogHost() {
  const [edited, setEdited] = useAtom(editedProjectAtom);
  // The host unmounts at sign-out; the next user must not see this project.
  useEffect(() => () => setEdited(undefined), [setEdited]);
  return (
    <Suspense>
      {edited && <ProjectDialog project={edited.project} onClose={() => setEdited(undefined)} />}
    </Suspense>
  );
}
