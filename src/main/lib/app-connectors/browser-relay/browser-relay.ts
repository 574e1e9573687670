import { randomUUID } from 'node:crypto';
import * as fileSystem from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { activateMainWorkspaceWindow, windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { connectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { browserExtensionId, type BrowserTab } from '#shared/app-connectors/browser-relay.ts';
import { buildValues } from '#shared/build-values.ts';
import { CONNECTOR_TOOL_EVENTS } from '#shared/tracking-events/connectors.ts';
import { getBundleDisplayName } from '#shared/profile/product.ts';
import { ExtensionDeployment } from './deployment/extension-deployment.ts';
import { registeredBrowserAgent } from './host/browser-agent.ts';
import { buildAppInfoSnapshot } from './host/app-info.ts';
import { BrowserRelayHost } from './host/browser-relay-host.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { registerBrowserConfirmations } from './browser-confirmations.ts';
import { BrowserPoolEntry } from './host/pool-entry.ts';
import { RelayFiles } from './host/relay-files.ts';
import { createInProcessTransport, type RuntimeLink } from './host/relay-worker.ts';
import { installNativeHost } from './native-host/installation.ts';
import type { RelayWorkerData } from './runtime/browser-relay-worker.ts';
import { MessagePortTransport } from './runtime/message-port-transport.ts';
import { trackBrowserCalls } from './call-tracking.ts';
import { guardSelectedTabs } from './selected-tab-guard.ts';
import { browserTabReadTarget } from './server/tab-summary.ts';
import { browserTabRequests } from './tab-requests.ts';

const log = createCategoryLogger('ExtensionRelay');

let deployment: ExtensionDeployment | undefined;
let host: BrowserRelayHost | undefined;

/** Returns the folder from which the user's browser loads the extension. */
export function getChromeExtensionInstallPath(): string {
  return path.join(getDeviceUserDataDir(), 'browser-extension');
}

export function getExtensionDeployment(): ExtensionDeployment {
  return (deployment ??= new ExtensionDeployment(createDefaultDependencies()));
}

export function getBrowserRelayHost(): BrowserRelayHost {
  if (host) return host;
  const relay = createHost();
  getInProcessConnectors().register('extension-relay', {
    stop() {
      browserTabRequests.forget();
      return relay.deactivateForIdentity();
    },
    reconcile: () => relay.reconcileAccess(),
  });
  host = relay;
  registerBrowserConfirmations({
    registry: toolConfirmationRegistry,
    describeAction: (input, signal) => relay.describeAction(input, signal),
    t,
  });
  return relay;
}

/** Adds what identifies the tab's site. A mention of the tab carries it. */
export function withReadTarget(tab: BrowserTab): BrowserTab & { readTarget: string | undefined } {
  return { ...tab, readTarget: browserTabReadTarget(tab.url) };
}

function createDefaultDependencies() {
  return {
    fileSystem,
    getArtifactPath: () => path.join(applicationDirectory(), 'resources/browser-extension'),
    getInstallPath: getChromeExtensionInstallPath,
    getUserDataPath: getDeviceUserDataDir,
    createInstallSourceId: randomUUID,
    track: (event: { event_type: string }) => trackingService.track(event),
    showInFolder: (file: string) => getShell().app.showInFolder(file),
    logger: log,
  };
}

function createHost(): BrowserRelayHost {
  const { pool, identityConnectorConfigOwner: store, executionPolicy } = getMcpRuntime();
  const getAppName = () => getBundleDisplayName([getLanguage()]);
  const files = new RelayFiles({ getUserDataPath: getDeviceUserDataDir, getAppName, log });
  return new BrowserRelayHost({
    getAgent: () => registeredBrowserAgent.current,
    async createLink(nativePipePath, agent): Promise<RuntimeLink> {
      if (agent) {
        const runtimeLog = createCategoryLogger('BrowserRelayRuntime');
        return createInProcessTransport(agent.toolProvider, runtimeLog, nativePipePath);
      }
      const script = path.join(applicationDirectory(), 'dist/main/browser-relay-worker.js');
      const extensionDirectory = getChromeExtensionInstallPath();
      const workerData: RelayWorkerData = { nativePipePath, extensionDirectory };
      const worker = new Worker(script, { workerData });
      return { transport: new MessagePortTransport(worker) };
    },
    entry: new BrowserPoolEntry({ store, pool, accessPolicy: executionPolicy.getSnapshot }),
    files,
    lifecycle: connectorLifecycle,
    async deploy(reason) {
      if (reason === 'connector_provider') {
        const event_type = CONNECTOR_TOOL_EVENTS.SETUP_START;
        trackingService.track({ event_type, connector: 'browser' });
      }
      await getExtensionDeployment().deployChromeExtension(reason);
      await installNativeHost({
        platform: process.platform,
        homeDirectory: homedir(),
        directory: path.join(getDeviceUserDataDir(), 'browser-relay'),
        executable: process.execPath,
        script: path.join(applicationDirectory(), 'dist/native-messaging-host/host.js'),
        portFile: files.getRelayPortFilePath(),
        extensionIds: [browserExtensionId],
        log,
      });
    },
    buildAppInfo: () =>
      buildAppInfoSnapshot({
        appName: getAppName(),
        version: getApplicationVersion(),
        commitId: buildValues.commitId,
        deployment: getExtensionDeployment().getPublishedExtensionDeployment(),
        user: getAuthManagerV2().getUser() ?? null,
      }),
    guardCall: (call) =>
      guardSelectedTabs(
        (subChatId) => getChatSessions().sessions.getRunningTurn(subChatId)?.browserTabs,
        trackBrowserCalls(call, (event) => trackingService.track(event)),
      ),
    async openTabInTask(tab) {
      activateMainWorkspaceWindow('browser-extension', () => void windowManager.showMainWindow());
      browserTabRequests.request(tab);
      return { ok: true };
    },
    registerShutdown: (dispose) => void serviceRegistry.register('extensionRelay', { dispose }),
    log,
  });
}
