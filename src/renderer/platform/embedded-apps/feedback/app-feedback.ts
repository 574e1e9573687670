import type { OpenedTask, ViewMessage } from '#shared/apps/alerts.ts';
import type { AppToastChange, AppToastInput } from '#shared/apps/toasts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { toast } from '../../design/toast.tsx';
import { withLabel } from '../../locale/format.ts';
import { createPageLogger } from '../../logging/page-logger.ts';
import type { RpcApi } from '../../rpc/rpc-api.ts';
import { mainNavigation } from '../../workbench/main-navigation.ts';
import { AppFeedbackPresenter, type ShownToast } from './feedback-presenter.ts';

/** What a view may do with the conversations of its application. */
export interface ConversationControls {
  /** Shows a conversation of the application. It defaults to the conversation's task. */
  readonly openTask?: (task: OpenedTask) => void;
  /** Begins a conversation beside the view. */
  readonly startConversation?: () => void;
  /** Sets the width of the conversation beside the view, in pixels. */
  readonly resizeConversation?: (width: number) => void;
}

interface FollowedView extends ConversationControls {
  readonly rpc: { readonly appToasts: RpcApi['appToasts'] };
  readonly app: { readonly id: string; readonly name: string };
  /** Returns whether the user sees the view. */
  readonly isVisible: () => boolean;
}

const showTask = ({ chatId }: OpenedTask): void =>
  void mainNavigation.navigate({ type: 'chat', chatId });

interface KnownToast extends ShownToast {
  readonly input: AppToastInput;
}

const log = createPageLogger('AppFeedback');
const views = new Map<string, FollowedView>();

/** What the views in this window show to the user. */
export const appFeedback = new AppFeedbackPresenter({
  isInteractive: (routeId) => views.get(routeId)?.isVisible() === true,
  dismissToast: (toastId) => toast.dismiss(toastId),
  onToastTerminal({ routeId }, toastId, source) {
    // What the application or the end of a view has closed, the main process knows.
    if (source !== 'user') return;
    views
      .get(routeId)
      ?.rpc.appToasts.closed.mutate({ toastId })
      .catch(() => undefined);
  },
  onEvent: (event) => log.debug('The toast of a view has ended', event),
});

/** Shows the toasts and alerts of a view until the returned function is called. */
export function followAppFeedback(routeId: string, view: FollowedView): Dispose {
  const { rpc, app, openTask = showTask } = view;
  const toasts = new Map<string, KnownToast>();
  views.set(routeId, view);

  const showToast = (toastId: string, change: AppToastChange): void => {
    const { description, ...others } = change;
    const known = toasts.get(toastId)?.input ?? { type: 'info', message: '' };
    const input: AppToastInput = { ...known, ...others };
    if (description !== undefined) input.description = description ?? undefined;
    const shown = { routeId, app, input };
    toasts.set(toastId, shown);
    appFeedback.setToast(toastId, shown);
    const showAs = input.type === 'loading' ? toast : toast[input.type];
    showAs(withLabel(app.name, input.message), {
      id: toastId,
      description: input.description,
      // The main process ends it.
      duration: Infinity,
      onDismiss: () => appFeedback.endToast(toastId, 'user'),
    });
  };

  const receive = (message: ViewMessage): void => {
    if (message.operation === 'ui.session.open') {
      // A hidden view must not take the user away from what they do.
      if (view.isVisible()) openTask(message);
      return;
    }
    if (message.operation === 'chat.clearActiveSession') {
      if (view.isVisible()) view.startConversation?.();
      return;
    }
    if (message.operation === 'chat.setAgentDockWidth') {
      if (view.isVisible()) view.resizeConversation?.(message.width);
      return;
    }
    const { requestId } = message;
    if (message.operation === 'ui.alert.show') {
      appFeedback.addAlert({ ...message, appName: app.name }, (answer) => {
        rpc.appToasts.answerAlert.mutate({ requestId, answer }).catch(() => undefined);
      });
      return;
    }
    const { operation, toastId, input } = message;
    if (operation === 'ui.toast.dismiss') {
      appFeedback.endToast(toastId);
      return;
    }
    const ok = operation === 'ui.toast.show' || appFeedback.hasToast(toastId);
    if (ok) showToast(toastId, input);
    rpc.appToasts.answer.mutate({ requestId, ok }).catch(() => undefined);
  };

  const subscription = rpc.appToasts.watch.subscribe({ routeId }, { onData: receive });
  return () => {
    subscription.unsubscribe();
    appFeedback.releaseView(routeId);
    views.delete(routeId);
  };
}
