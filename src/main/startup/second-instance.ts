import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import {
  activateMainWorkspaceWindow,
  bringToFront,
  windowManager,
} from '#main/lib/desktop/window-manager.ts';
import type { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { decideSecondInstanceHandling } from './launch-arguments.ts';
import { openPackages } from './opened-packages.ts';

interface Deps {
  /** Resolves once the main window exists. */
  started: Promise<void>;
  quit: QuitSequence;
  log: CategoryLogger;
}

/** Brings the main window forward for each later launch, and opens the link that the launch carries. */
export function answerLaterLaunches({ started, quit, log }: Deps): void {
  // The system delivers a link to a running application by launching it again.
  const openUrl = new Emitter<string>();
  deepLinks.registerOpenUrlHandler(openUrl.on);

  const reportFailure = (error: unknown): void =>
    log.warn('Failed to activate the main window', { error: errorMessage(error) });

  const activate = async (shouldCancelQuit: boolean, link: string | undefined): Promise<void> => {
    if (shouldCancelQuit) {
      // The quit may still wait for an answer, in a window that the user does not see.
      const asking = windowManager.getMainWorkspaceWindow();
      if (asking) bringToFront(asking, { retry: true });
      if (!(await quit.cancelQuitAndReinit())) return;
    }
    if (link) openUrl.emit(link);
    await started;
    activateMainWorkspaceWindow('second-instance', () => {
      windowManager.createMainWindow().catch(reportFailure);
    });
    const window = windowManager.getMainWorkspaceWindow();
    if (!window) return;
    log.info('Window activated', await windowManager.describeWindowForActivation(window));
  };

  getShell().app.answerLaunches(({ argv, cwd }) => {
    // Without an answer, the other launch waits for this process to exit and then starts by itself.
    if (serviceRegistry.isShuttingDown) return undefined;
    const decision = decideSecondInstanceHandling({
      commandLine: argv,
      isQuitting: quit.isQuitting,
    });
    log.info('Second instance launched', decision);
    if (!decision.shouldActivateWindow) return t('entry.alreadyRunning');
    activate(decision.shouldCancelQuit, deepLinks.findIn(argv))
      .then(() => openPackages(argv, cwd, 'second-instance'))
      .catch(reportFailure);
    return `${t('entry.alreadyRunning')}\n${describeMainWindow()}`;
  });
}

/** Returns the sentence that tells the user in the terminal where the main window is. */
export function describeMainWindow(): string {
  const { app } = getShell();
  const window = windowManager.getMainWorkspaceWindow();
  if (app.mode !== 'any-browser' || !window) return t('desktop.windowOpen');
  return t('desktop.openAddress', { address: app.newAddress(window) });
}
