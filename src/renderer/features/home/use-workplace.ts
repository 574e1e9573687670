import { useAtom } from 'jotai';
import { useEffect, useLayoutEffect } from 'react';
import * as z from 'zod';
import { isEmptyDraft, newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';

const workplaceSchema = z.object({
  localProjectId: z.string().optional(),
  folder: z.string().optional(),
});

/** Says where a new task works: in a project, in a folder, or, with neither, in its own workspace. */
export type Workplace = z.infer<typeof workplaceSchema>;

const workplaceOf = ownStoredAtom('new-task-workplace', workplaceSchema, {});

/** Returns the workplace of the next task. It is stored together with the draft. */
export function useWorkplace(localProjectId: string | undefined) {
  const session = usePageSession();
  const [workplace, setWorkplace] = useAtom(workplaceOf(session.scope.identityKey));
  const [draft] = useDraft(newTaskDraft);
  const isUnwritten = isEmptyDraft(draft);
  useLayoutEffect(() => {
    if (localProjectId !== undefined || isUnwritten) setWorkplace({ localProjectId });
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- runs only when the view opens
  }, [localProjectId]);
  useEffect(
    () =>
      session.onDesktopEvent('onProfileOverrideUpdated', ({ snapshot }) => {
        // A project belongs to one app mode.
        if (snapshot.modeChange) setWorkplace({});
      }),
    [session, setWorkplace],
  );
  return [workplace, setWorkplace] as const;
}
