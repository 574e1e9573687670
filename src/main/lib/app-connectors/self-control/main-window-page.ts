import * as z from 'zod';
import { type PageMessage, pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getDesktopPresence } from '#main/lib/desktop-presence/desktop-presence.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import {
  type PagePreferenceUpdate,
  questionAnswerSchema,
} from '#shared/app-connectors/self-control.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { NavigationTarget } from '#shared/desktop-api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Confirmations, QuestionDisplay } from './confirmations/confirmations.ts';

const oneAnswer = z.tuple([questionAnswerSchema]);

/** Reaches the page of the main window on behalf of one identity. */
export class MainWindowPage implements QuestionDisplay {
  readonly #scope: LocalIdentityScope;

  constructor(scope: LocalIdentityScope) {
    this.#scope = scope;
  }

  /** Returns the main window. Other windows cannot show settings or questions. */
  readonly getWindow = (): ShellWindow | undefined => windowManager.getMainWindow();

  readonly showNavigation: QuestionDisplay['showNavigation'] = (question) =>
    void this.#send({ channel: 'devizovev-connector:navigation-confirmation', event: question });

  readonly hideNavigation = (requestId: string): void =>
    void this.#send({
      channel: 'devizovev-connector:navigation-confirmation',
      event: { requestId, isSettled: true },
    });

  readonly showAction: QuestionDisplay['showAction'] = ({ details, ...question }) =>
    void this.#send({
      channel: 'devizovev-connector:mcp-config-confirmation',
      event: { ...question, details: [...details] },
    });

  readonly hideAction = (requestId: string): void =>
    void this.#send({
      channel: 'devizovev-connector:mcp-config-confirmation',
      event: { requestId, isSettled: true },
    });

  readonly notify = (subChatId: string): void => {
    if (!this.getWindow()?.isFocused) getDesktopPresence().notifier.notifyOfQuestion(subChatId);
  };

  readonly navigate = (window: ShellWindow, event: NavigationTarget): void =>
    this.#sendTo(window, { channel: 'devizovev-connector:navigate', event });

  readonly updatePreference = (event: PagePreferenceUpdate): boolean =>
    this.#send({ channel: 'devizovev-connector:update-preference', event });

  /** Passes the user's answers on until disposed. A page that is loaded meanwhile shows the open questions again. */
  followAnswers({ navigation, actions }: Pick<Confirmations, 'navigation' | 'actions'>): Dispose {
    const disposals = [
      pageMessages.onReady((window) => {
        if (window !== this.getWindow()) return;
        navigation.showAgain();
        actions.showAgain();
      }),
      desktopApiIpc.handle(
        'devizovev-connector:navigation-confirmation-response',
        oneAnswer,
        (_from, { requestId, approved }) => navigation.answer(requestId, approved),
      ),
      desktopApiIpc.handle(
        'devizovev-connector:mcp-config-confirmation-response',
        oneAnswer,
        (_from, { requestId, approved }) => actions.answer(requestId, approved),
      ),
    ];
    return () => disposeAll(disposals);
  }

  /** Returns false if there is no window. */
  #send(message: PageMessage): boolean {
    const window = this.getWindow();
    if (!window || window.isClosed) return false;
    this.#sendTo(window, message);
    return true;
  }

  #sendTo(window: ShellWindow, message: PageMessage): void {
    pageMessages.sendDeeplinkMessage(window, message, this.#scope);
  }
}
