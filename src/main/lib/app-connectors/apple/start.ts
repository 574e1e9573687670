import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { registerAppleConfirmations } from './confirmations.ts';
import { APPLE_CONNECTORS_META } from './connector-meta.ts';

/** The connectors load with the first identity that uses one. */
const load = async () => (await import('./apple.ts')).getAppleConnectors();

/**
 * Runs the Apple connectors of each identity that becomes active, and tells the settings what macOS allows the
 * application. Other systems have neither.
 */
export function startAppleConnectors(platform: string = process.platform): Dispose {
  if (platform !== 'darwin') return () => {};
  const isInUse = (): boolean => {
    const { identityConnectorConfigOwner: store } = getMcpRuntime();
    const { preferences } = store.catalog(requireChatIdentityScope());
    return Object.values(APPLE_CONNECTORS_META).some(({ settingKey }) => preferences[settingKey]);
  };
  const disposals = [
    registerAppleConfirmations({ registry: toolConfirmationRegistry, t }),
    getInProcessConnectors().register('apple-connectors', {
      start: async () => (isInUse() ? (await load()).initAppleConnectorsOnStartup() : undefined),
      stop: async () => (await load()).teardownAllAppleConnectors(),
      reconcile: async () => (isInUse() ? (await load()).reconcileAccess() : undefined),
    }),
    getRecommended().connectors.register('apple', {
      getAppleConnectorsStatus: async () => (await load()).getAppleConnectorsStatus(),
      uninstall: async () => (await load()).uninstallAppleConnectors(),
    }),
    getRecommended().connectors.register('checkPermission', async (kind) => {
      const { createMacPermissions } = await import('./create-mac-permissions.ts');
      const log = createCategoryLogger('SystemPermissions');
      return createMacPermissions(platform, log).checkPermission(kind);
    }),
  ];
  return () => disposeAll(disposals);
}
