import { isDeepStrictEqual } from 'node:util';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  getPromptSuggestionSettings,
  suggestRemoteMessage,
} from '#main/lib/chat-sessions/prompt-suggestions/prompt-suggestions.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { findMetadataSync } from '#main/lib/device-sync/metadata/metadata-sync.ts';
import { followInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { LOCAL_AGENT_ID } from '#shared/cloud-sessions/protocol.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { cloudResourceReferenceSchema } from '#shared/cloud-tasks/resources.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { CloudSessionManager } from '../connection/cloud-session-manager.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import {
  createCloudSessionSource,
  createSessionApi,
  type SessionApi,
} from '../connection/session-source.ts';
import { parseDesktopExecutionTarget } from '../connection/session-target.ts';
import { createCloudDirectory } from '../directory/start.ts';
import { CloudFileAccess } from '../files/cloud-file-access.ts';
import { CloudTaskFileService } from '../files/cloud-task-file-service.ts';
import { CloudTaskOutputService } from '../files/cloud-task-output-service.ts';
import { AttemptStore } from '../provider/attempt-store.ts';
import { CloudAttemptService } from '../provider/cloud-attempts.ts';
import { CloudSessionProvider } from '../provider/cloud-session-provider.ts';
import { CloudSessionRegistry } from '../provider/session-registry.ts';
import { createSessionWriter } from '../provider/session-writer.ts';
import { captureCloudSkillSend } from '../resources/skill-send-tracking.ts';
import { getCloudConnectors } from '../resources/start.ts';
import { createBrowserSources } from './browser-sources.ts';
import { capabilitiesChanged } from './capabilities.ts';
import { CloudTaskService } from './cloud-task-service.ts';
import type { ScopeServices } from './current-scope.ts';

const log = createCategoryLogger('CloudTasks');
const sourceId = 'cloud';

const tasks = new LazyService(createCloudTasks);

/** Returns the service behind every window that shows tasks in the background. */
export const getCloudTasks = tasks.get;

function createCloudTasks() {
  const access = new CloudFileAccess({
    context: getCloudContext(),
    configuration() {
      const { apiBaseUrl, policy } = getCloudConfiguration() ?? {};
      const agentId = readAddressMap(process.env) ? LOCAL_AGENT_ID : policy?.agentId;
      return apiBaseUrl !== undefined && agentId !== undefined
        ? { apiBaseUrl, agentId }
        : undefined;
    },
    fetch: (...request) => getNetworkRuntime().getFetch()(...request),
  });
  const directory = createCloudDirectory();
  const { dialogs } = getShell();
  const service = new CloudTaskService({
    context: getCloudContext(),
    isConfigured: () => getCloudConfiguration()?.apiBaseUrl !== undefined,
    createScopeServices,
    directory,
    attachments: new CloudTaskFileService({
      access,
      pickFiles: (owner) => dialogs.open(findWindow(owner), { kind: 'file', many: true }),
      authorize: async (file) => assertIdentityFileAccess(file, 'local-artifact'),
      async confirmSession(scope, sessionId, signal) {
        await createReader(scope).getSession({ sourceId, sessionId }, { signal });
      },
    }),
    createOutputs: (assertTask) =>
      new CloudTaskOutputService({
        access,
        assertTask,
        chooseFile: (owner, name) => dialogs.save(findWindow(owner), { name }),
      }),
    readModels: (owner, scope, signal) => directory.models(owner, { scope }, signal),
    validateReferences: (owner, input) => getCloudConnectors().validateReferences(owner, input),
    captureResourceSend: ({ resourceSelections = [] }) =>
      captureCloudSkillSend(
        resourceSelections.flatMap(
          (selection) => cloudResourceReferenceSchema.safeParse(selection).data?.key ?? [],
        ),
      ),
    releaseResources: (owner) => getCloudConnectors().release(owner),
    readSessionPage: ({ scope, taskId: sessionId }, cursor) =>
      createReader(scope).getEvents({ sourceId, sessionId }, { cursor }),
    suggestions: {
      isEnabled() {
        const { isAvailable, isOn } = getPromptSuggestionSettings();
        return isAvailable && isOn;
      },
      async ask(owner, { scope, taskId: sessionId }, exchange) {
        const session = await createReader(scope).getSession({ sourceId, sessionId });
        // Another computer may use a model that this one does not have.
        if (parseDesktopExecutionTarget(session.extra_data)) return undefined;
        const modes = await directory.models(owner, { scope });
        const selected = modes.find(({ mode }) => mode === session.mode_id);
        const { mode: modelKey } = selected ?? modes.find((mode) => mode.is_default) ?? {};
        return suggestRemoteMessage({ sessionId, ...exchange, modelKey });
      },
    },
    track: (event) => trackingService.track(event),
  });
  followInAppBrowser(({ cloudSources }) => {
    Object.assign(cloudSources, createBrowserSources(service));
    return () => {};
  });
  let known = getCloudConfiguration();
  AppProfile.onRuntimeChange(() => {
    const configuration = getCloudConfiguration();
    if (isDeepStrictEqual(configuration, known)) return;
    known = configuration;
    service.configurationChanged();
    capabilitiesChanged.emit();
  });
  return service;
}

function createScopeServices(scope: CloudScope): ScopeServices {
  const context = getCloudContext();
  const identity = getAuthManagerV2().getLocalIdentityStatus().scope;
  if (!identity) throw new CloudTaskError('IDENTITY_NOT_READY');
  const attempts = new CloudAttemptService({
    scope,
    writer: createSessionWriter({
      baseUrl: requireAddress('apiBaseUrl'),
      assertCurrent() {
        if (!context.canUseCloudFiles(scope)) throw new CloudTaskError('STALE_CONTEXT');
      },
    }),
    store: new AttemptStore(identity.identityKey),
    log,
  });
  const registry = new CloudSessionRegistry({
    attempts,
    createProvider: (binding, cache) =>
      new CloudSessionProvider(binding, {
        createSession() {
          const apiBaseUrl = requireAddress('apiBaseUrl');
          const wsUrl = requireAddress('wsUrl');
          const source = createCloudSessionSource({ id: sourceId, apiBaseUrl, wsUrl, scope });
          return new CloudSessionManager({
            sources: [source],
            defaultSourceId: sourceId,
            cache,
            log,
          });
        },
        async findTarget(sessionId) {
          // Only then do the services know tasks of other computers.
          if (!findMetadataSync()) return undefined;
          const session = await createReader(scope).getSession({ sourceId, sessionId });
          const { deviceId } = parseDesktopExecutionTarget(session.extra_data) ?? {};
          return deviceId === undefined ? undefined : { deviceId };
        },
        context,
        occupancy: (task) => attempts.occupancy(task),
        waiting: ({ taskId }) => attempts.waiting(taskId),
        log,
      }),
  });
  return { attempts, registry };
}

function createReader(scope: CloudScope): SessionApi {
  return createSessionApi({ apiBaseUrl: requireAddress('apiBaseUrl'), scope });
}

function requireAddress(name: 'apiBaseUrl' | 'wsUrl'): string {
  const address = getCloudConfiguration()?.[name];
  if (address === undefined) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
  return address;
}

function findWindow(id: number): ShellWindow | null {
  return windowManager.getAll().find((window) => window.id === id) ?? null;
}
