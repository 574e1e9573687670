import { useCallback, useEffect, useLayoutEffect } from 'react';
import {
  isEmptyDraft,
  newTaskDraft,
  useDraft,
  type Workplace,
} from '#renderer/platform/composer/draft.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';

const ownWorkspace: Workplace = {};

/** Returns the workplace of the next task. It is part of the draft. */
export function useWorkplace(localProjectId: string | undefined) {
  const session = usePageSession();
  const [draft, setDraft] = useDraft(newTaskDraft);
  const { workplace = ownWorkspace } = draft;
  const setWorkplace = useCallback(
    (next: Workplace | undefined): void => setDraft((now) => ({ ...now, workplace: next })),
    [setDraft],
  );
  // A folder that the user has chosen stays, and so does the project in which a text was begun.
  const { isGiven, isInBackground, computer } = workplace;
  const isOutdated = isGiven && isEmptyDraft(draft);
  useLayoutEffect(() => {
    if (localProjectId !== undefined) setWorkplace({ localProjectId, isGiven: true });
    else if (isOutdated) setWorkplace({ isInBackground, computer });
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- runs only when the view opens
  }, [localProjectId]);
  useEffect(
    () =>
      session.onDesktopEvent('onProfileOverrideUpdated', ({ snapshot }) => {
        // A project belongs to one app mode.
        if (snapshot.modeChange) setWorkplace(undefined);
      }),
    [session, setWorkplace],
  );
  return [workplace, setWorkplace] as const;
}
