import { useMutation } from '@tanstack/react-query';
import { useSettingsPages } from '#renderer/platform/workbench/window-layout.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ApiErrorAction } from '#shared/messages/api-error.ts';
import { useReplay } from './use-send.ts';

type FailureActions = Partial<Record<ApiErrorAction['type'], () => void>>;

const settingsPages: Partial<Record<ApiErrorAction['type'], string>> = {
  'open-billing': 'usage',
  'open-usage': 'usage',
  'open-network-diagnostics': 'network',
  'open-model-settings': 'models',
};

/** Returns the handlers of the failure actions that this window supports. */
export function useFailureActions(): FailureActions {
  const { auth } = usePageServices().openRpc;
  const retry = useReplay();
  const pages = useSettingsPages();
  // Checks the session again: an expired one brings up the sign-in screen, an active one retries the turn.
  const confirmAccount = useMutation({
    ...auth.refreshLocalIdentityStatus.mutationOptions(),
    onSuccess: ({ state }) => state === 'active' && retry?.(),
  });
  const { SETTINGS_OPEN, TASK_NEW } = RENDERER_COMMANDS;
  const openPages = Object.entries(settingsPages)
    .filter(([, page]) => pages.some(({ id }) => id === page))
    .map(([action, page]) => [
      action,
      () => void commandRegistry.execute(SETTINGS_OPEN, page).catch(showErrorToast),
    ]);
  return {
    ...(Object.fromEntries(openPages) as FailureActions),
    'open-connectors': () => void mainNavigation.navigate({ type: 'connectors' }),
    relogin: () => confirmAccount.mutate({ force: true }),
    retry,
    'new-chat': () => void commandRegistry.execute(TASK_NEW).catch(showErrorToast),
  };
}
