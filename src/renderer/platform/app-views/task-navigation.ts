import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import type { MainNavigation } from '../workbench/navigation.ts';

interface CreatedTask {
  readonly chatId: string;
  readonly subChatId: string;
}

interface TaskNavigationPresenter {
  /** Opens the task, unless the user has gone elsewhere. `apply` may run more than once. */
  readonly present: (target: CreatedTask, apply: () => void) => void;
  readonly dispose: Dispose;
}

const log = createPageLogger('AppView');

/** Leads from the screen for new tasks to the task that a view creates there. */
export function createTaskNavigationPresenter(
  navigation: Pick<MainNavigation, 'getCurrent' | 'subscribe' | 'navigate'>,
): TaskNavigationPresenter {
  const view = navigation.getCurrent();
  let isActive = view.type === 'new-chat';
  const unsubscribe = isActive
    ? navigation.subscribe(() => {
        isActive = false;
      })
    : undefined;
  return {
    present(target, apply) {
      const isCurrent = (): boolean => {
        if (!isActive || navigation.getCurrent() !== view) return false;
        try {
          apply();
          return true;
        } catch {
          return false;
        }
      };
      if (!isCurrent()) return;
      try {
        const isApplied = navigation.navigate({ type: 'chat', ...target }, { isCurrent });
        if (!isApplied && isCurrent()) log.warn('Created task navigation was not applied', target);
      } catch (error) {
        log.warn('Created task navigation failed', { ...target, error: errorMessage(error) });
      }
    },
    dispose: () => unsubscribe?.(),
  };
}
