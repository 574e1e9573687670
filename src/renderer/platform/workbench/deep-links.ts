import type { Dispose } from '#shared/async/disposable.ts';
import type { NavigationTarget } from '#shared/desktop-api.ts';
import type { DesktopApi } from '../../../page-bridge/desktop-api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { RENDERER_COMMANDS, type CommandRegistry } from './commands.ts';
import type { MainNavigation, MainView } from './navigation.ts';

interface Deps {
  desktop: Partial<DesktopApi>;
  commands: Pick<CommandRegistry, 'execute' | 'has'>;
  navigation: Pick<MainNavigation, 'navigate'>;
  log: CategoryLogger;
}

/**
 * Navigates for deep links and notification clicks. Any program can open a link, so links only show views and
 * never change data.
 */
export function followDeepLinks({ desktop, commands, navigation, log }: Deps): Dispose {
  const report = (error: unknown): void =>
    log.warn('A link leads nowhere', { error: String(error) });

  const goTo = (target: NavigationTarget): void => {
    if ('settingsTab' in target) {
      navigation.navigate({ type: 'settings', page: target.settingsTab });
    } else if ('feedback' in target) {
      if (!commands.has(RENDERER_COMMANDS.FEEDBACK_OPEN)) return;
      const { prefillContent } = target;
      commands
        .execute(RENDERER_COMMANDS.FEEDBACK_OPEN, { source: 'link', prefillContent })
        .catch(report);
    } else if ('embeddedAppId' in target) {
      navigation.navigate({ type: 'embedded-app', route: target.embeddedAppId });
    } else {
      const { mainView: type, ...values } = target;
      const isShown = navigation.navigate({ type, ...values } as MainView);
      if (!isShown) report(`no view "${type}"`);
    }
  };

  const ends = [
    desktop.onDevizOvevConnectorNavigate?.(goTo),
    // The switch of the connection to the browser is there.
    desktop.onDeeplinkConnectorBrowser?.(() => {
      navigation.navigate({ type: 'connectors', tab: 'installed' });
    }),
    desktop.onMainWindowNavigate?.((route) => {
      const { view, chatId, subChatId, cronTaskId, newChatLocalProjectId } = route;
      const values = {
        chatId,
        subChatId,
        taskId: cronTaskId,
        localProjectId: newChatLocalProjectId,
      };
      goTo({ mainView: view, ...values });
    }),
    desktop.onNotificationClicked?.(({ chatId, subChatId, backgroundTaskId, settingsPage }) => {
      if (settingsPage) goTo({ settingsTab: settingsPage });
      else if (backgroundTaskId)
        navigation.navigate({ type: 'background-task', taskId: backgroundTaskId });
      else if (chatId) navigation.navigate({ type: 'chat', chatId, subChatId });
    }),
  ];
  // The main process buffers links until this call.
  desktop.notifyDeeplinkRendererReady?.().catch(report);
  return () => {
    for (const end of ends) end?.();
    desktop.notifyDeeplinkRendererNotReady?.().catch(report);
  };
}
