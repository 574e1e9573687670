import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import {
  selfControlConnectorName,
  selfControlTools,
} from '#shared/app-connectors/self-control-tools.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { createApprovalHandler } from './approval.ts';
import { SelfControlConnector } from './connector.ts';
import { registerConnectorCapabilities } from './families/connectors/register.ts';

/** Whether agents may operate the application itself. */
const devizovevConnectorEnabledSetting = defineSetting({
  key: 'devizovevConnectorEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});

const log = createCategoryLogger('SelfControl');
let connector: SelfControlConnector | undefined;

export function getSelfControlConnector(): SelfControlConnector {
  return (connector ??= createConnector());
}

/** Lets the agents of each identity that becomes active operate the application, unless the user has said no. */
export function startSelfControl(): Dispose {
  const own = getSelfControlConnector();
  const action = `${builtinToolPrefix}${selfControlConnectorName}__${selfControlTools.action}`;
  toolConfirmationRegistry.register(
    action,
    createApprovalHandler({ getServer: () => own.getServer(), t }),
    { allowsParallelCalls: true },
  );
  const unregisterConnectors = registerCapabilityFamily(async () => ({
    register: (context) => registerConnectorCapabilities(context, log),
  }));
  const unregister = getInProcessConnectors().register('devizovev-connector', {
    start: () => own.start(),
    stop: () => own.stop(),
  });
  return () => {
    unregister();
    unregisterConnectors();
    toolConfirmationRegistry.unregister(action);
    void own.stop();
  };
}

function createConnector(): SelfControlConnector {
  const { pool, identityConnectorConfigOwner: store } = getMcpRuntime();
  return new SelfControlConnector({
    store,
    pool,
    isEnabled: () => getSetting(devizovevConnectorEnabledSetting),
    saveEnabled: (isEnabled) => setSetting(devizovevConnectorEnabledSetting, isEnabled),
    async createServer() {
      const scope = requireChatIdentityScope();
      const [{ createServer }, { MainWindowPage }] = await Promise.all([
        import('./create-server.ts'),
        import('./main-window-page.ts'),
      ]);
      return createServer(new MainWindowPage(scope), log);
    },
    readResultView: async (uri) =>
      (await import('./result-view/result-view.ts')).readResultView(uri),
    getChatId: (subChatId) => getSubChatById(subChatId)?.chatId,
    log,
  });
}
