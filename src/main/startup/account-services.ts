import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getLoginIntents } from '#main/auth/auto-login.ts';
import { getAccountServices } from '#main/auth/account-services.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { checkCredits, startUsageGuard } from '#main/auth/usage/usage-guard.ts';
import { registerIframeCertificateTrustHandler } from '#main/auth/web-sessions/certificate-trust.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getClientConfigService } from '#main/lib/remote-config/client-config/client-config.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Starts the account services and connects them to the areas above them. */
export function startAccountServices(): Dispose {
  registerIframeCertificateTrustHandler(getShell().guests, createCategoryLogger('WebSessions'));
  const { sessions, executor } = getChatSessions();
  const unregister = identitySwitchTasks.register({
    count: (scope) => runWithChatIdentityScope(scope, () => sessions.getRunningTaskIds().length),
    stop: (scope) =>
      runWithChatIdentityScope(scope, () =>
        Promise.all(sessions.getRunningTaskIds().map((id) => executor.stopTaskByUser(id))),
      ),
  });
  const stop = getAccountServices().start({
    refreshFullConfig: () => getClientConfigService().refreshNow(),
    refreshConfigModules: (modules) => getClientConfigService().refreshModulesNow(modules),
    refreshMarketCapabilitySettings: async () =>
      (
        await import('#main/lib/extensions/enterprise/configuration/market-settings.ts')
      ).refreshMarketCapabilitySettings(),
  });
  const stopUsageGuard = startUsageGuard();
  const stopCreditChecks = agentTurnEventStream.subscribe(
    (_subChatId, { type }) => {
      if (type === 'turn.completed' || type === 'turn.failed') void checkCredits();
    },
    { userMessages: false },
  );
  const stopAutoLogin = getAuthManagerV2().onAuthContextChanged(({ reason }) => {
    // The user is still looking at the sign-in page in the browser.
    if (reason === 'login' && getLoginIntents().consumeAutoLoginCompletion()) {
      bringToFront(windowManager.getMainWorkspaceWindow(), { retry: true });
    }
  });
  return () => {
    stopAutoLogin();
    stopCreditChecks();
    stopUsageGuard();
    stop();
    unregister();
  };
}
