import { disposeAll } from '#shared/async/disposable.ts';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

/**
 * Returns a function to call while a task is being created. If the user leaves or asks for a new task meanwhile, the
 * composer begins the draft of another one, with the usual mode, model and workplace.
 */
export function useNextDraft() {
  const [, setDraft] = useDraft(newTaskDraft);
  return () => {
    const view = mainNavigation.getCurrent();
    let waitingIds: string[] | undefined;
    const begin = (): void => {
      if (waitingIds) return;
      setDraft((now) => {
        waitingIds = now.outgoing.map(({ userMessageId }) => userMessageId);
        return {
          ...now,
          mode: undefined,
          modelLevel: undefined,
          workplace: undefined,
          workbenchId: undefined,
          marketingTask: undefined,
        };
      });
    };
    const ends = [
      mainNavigation.subscribe(() => mainNavigation.getCurrent() === view || begin()),
      mainNavigation.onRevisited(begin),
    ];
    return {
      end: () => disposeAll(ends),
      /** Returns the messages that still belong to the created task, or undefined if the user has stayed. */
      waitingIds: () => waitingIds,
    };
  };
}
