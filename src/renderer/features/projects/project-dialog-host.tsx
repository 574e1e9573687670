import { atom, useAtom } from 'jotai';
import { Suspense, useEffect } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

const ProjectDialog = lazyWithTexts(() => import('./project-dialog.tsx'));

interface EditedProject {
  /** Missing when a new one is being created. */
  project?: SidebarProject;
  /** Takes the place of opening a new task in the new project. */
  onCreated?: (projectId: string) => void;
}

/** Set while the dialog is open. */
export const editedProjectAtom = atom<EditedProject | undefined>(undefined);

export function ProjectDialogHost() {
  const [edited, setEdited] = useAtom(editedProjectAtom);
  // The host unmounts at sign-out; the next user must not see this project.
  useEffect(() => () => setEdited(undefined), [setEdited]);
  return (
    <Suspense>
      {edited && <ProjectDialog {...edited} onClose={() => setEdited(undefined)} />}
    </Suspense>
  );
}
