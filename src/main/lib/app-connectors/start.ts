import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { openLoopbackCallback } from '#main/auth/sign-in/loopback-callback.ts';
import { getChatWorkspacePath, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { deepLinks, deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { microsoftSignInHost } from '#main/lib/desktop/deep-links/routes.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { authorizeArtifactFileAccess } from '#main/lib/files/navigation/artifact-file-access.ts';
import { captureSubChatExecutionEnvironment } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { getHostedConnectors } from '#main/lib/mcp/gateway-providers/hosted/hosted-connectors.ts';
import { type InProcessConnectorName } from '#main/lib/mcp/lifecycle/in-process-connectors.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { connectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getEffectiveProxy } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import {
  isGoogleConnectorGateOpen,
  onGoogleConnectorGateChanged,
} from '#main/lib/remote-config/gates/persisted-rollouts.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import type { SubConnectorTools } from '#shared/app-connectors/connector-tools.ts';
import { googleScopes, googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { microsoft365OAuthConfigSchema } from '#shared/app-connectors/microsoft-365-oauth.ts';
import { microsoft365SubConnectors } from '#shared/app-connectors/microsoft-365-tools.ts';
import {
  googleProviderName,
  microsoft365ProviderName,
} from '#shared/app-connectors/worker-protocol.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { GoogleConnector } from './google/google-connector.ts';
import { MicrosoftAdmissionClient } from './microsoft-365/admission.ts';
import { DeepLinkCallback } from './microsoft-365/deep-link-callback.ts';
import {
  isMs365SubConnectorVisible,
  MicrosoftConnector,
} from './microsoft-365/microsoft-connector.ts';
import type { AccountConnector } from './worker-host/account-connector.ts';
import type { FileRequest } from './worker-host/confirmations.ts';
import { ConnectorWorker } from './worker-host/connector-worker.ts';
import { ProviderCredentials } from './worker-host/provider-credentials.ts';
import { type WorkerDefinition, WorkerProvider } from './worker-host/worker-provider.ts';
import { type SignInCallback, WorkerSignIn } from './worker-host/worker-sign-in.ts';

const log = createCategoryLogger('AccountConnectors');

export type AccountConnectors = ReturnType<typeof createAccountConnectors>;

let connectors: AccountConnectors | undefined;

/** Returns the connectors that work with the user's accounts at Google and Microsoft. */
export function getAccountConnectors(): AccountConnectors {
  return (connectors ??= createAccountConnectors());
}

/** Runs the account connectors of each identity that becomes active. */
export function startAccountConnectors(): Dispose {
  const { google, microsoft, deepLink } = getAccountConnectors();
  deeplinkRoutes.acceptMicrosoftSignIn = (link) => deepLink.handleDeeplinkCallback(link);
  const confirmations = { registry: toolConfirmationRegistry, t, authorizeFile };
  const register = (name: InProcessConnectorName, connector: AccountConnector): Dispose =>
    getInProcessConnectors().register(name, {
      start: () => connector.start(),
      stop: () => connector.stop(),
      discardAuthFlows: () => connector.cancelConnect(),
    });
  const disposals = [
    register('google-connector', google),
    register('microsoft-connector', microsoft),
    getRecommended().connectors.register('ms365', {
      getStatus: async () => microsoft.getStatus(),
      isSubConnectorVisible: isMs365SubConnectorVisible,
      uninstall: () => microsoft.uninstall(),
    }),
    onGoogleConnectorGateChanged(() => google.announceChange()),
    google.registerConfirmations(confirmations),
    microsoft.registerConfirmations(confirmations),
    () => (deeplinkRoutes.acceptMicrosoftSignIn = undefined),
  ];
  return () => {
    disposeAll(disposals);
    void Promise.all([google.stop(), microsoft.stop()]);
  };
}

/** The workers run outside the sandbox, so a sandboxed agent needs the same access as for its own commands. */
async function authorizeFile(request: FileRequest): Promise<void> {
  const { chatId, subChatId } = request;
  const cwd = request.cwd ?? getChatWorkspacePath(chatId);
  const { sandboxFileAccess } =
    await import('#main/lib/chat-sessions/environment/artifact-navigation.ts');
  const environment = captureSubChatExecutionEnvironment(chatId, subChatId);
  await authorizeArtifactFileAccess({ ...environment, ...request, cwd }, sandboxFileAccess);
}

function createAccountConnectors() {
  const credentials = new ProviderCredentials({
    encryption: createIdentityEncryptionProvider(() => getShell().secrets),
    log,
  });
  const googleParts = createParts({
    credentials,
    script: 'google-connector-worker.js',
    definition: {
      name: googleProviderName,
      label: 'Google',
      followsProxy: () => true,
      toCredential: ({ token }) => token ?? null,
    },
    subConnectors: googleSubConnectors,
    openCallback: () => openLoopbackCallback('/google'),
    getScopes: () => googleScopes,
    readMode: () => ({}),
    getConnector: (): AccountConnector => google,
  });
  const google: GoogleConnector = new GoogleConnector({
    ...googleParts,
    preferenceKey: 'googleConnector',
    accessPolicy: getMcpRuntime().executionPolicy.getSnapshot,
    isGateOpen: isGoogleConnectorGateOpen,
  });
  const deepLink = new DeepLinkCallback(`${deepLinks.scheme}://${microsoftSignInHost}`);
  const microsoftParts = createParts({
    credentials,
    script: 'microsoft-365-connector-worker.js',
    definition: {
      name: microsoft365ProviderName,
      label: 'Microsoft 365',
      followsProxy: () => AppProfile.policy.flagWhenReady('connectors.ms365WorkerProxy'),
      internalFailure: () => new CodedError('MICROSOFT_GRAPH_UNAVAILABLE'),
      toCredential: ({ msalTokenCache, selectedAccount, accountHint }) =>
        selectedAccount ? { msalTokenCache, selectedAccount, accountHint } : null,
    },
    subConnectors: microsoft365SubConnectors,
    openCallback: async () => {
      const { redirectUri } = microsoft365OAuthConfigSchema.parse(microsoft.readClient());
      const isLoopbackForced = AppProfile.policy.flagWhenReady('connectors.ms365LoopbackRedirect');
      if (redirectUri === deepLink.redirectUri && !isLoopbackForced) return deepLink.open();
      // The service ignores the port of this address, and compares the rest with the registered one.
      return openLoopbackCallback('/', { host: 'localhost' });
    },
    getScopes: () => [],
    readMode: () => ({ isOrganizationMode: microsoft.getStatus().orgMode }),
    getConnector: (): AccountConnector => microsoft,
  });
  const microsoft: MicrosoftConnector = new MicrosoftConnector({
    ...microsoftParts,
    preferenceKey: 'microsoft365Connector',
    admission: new MicrosoftAdmissionClient({
      hub: getHostedConnectors().hub,
      captureIdentity: () => {
        const isSame = getAuthManagerV2().captureAuthOperationIdentity();
        return () => {
          if (!isSame?.()) throw new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE');
        };
      },
    }),
  });
  return { google, microsoft, deepLink };
}

interface PartOptions {
  credentials: ProviderCredentials;
  /** The file name of the worker's script. */
  script: string;
  definition: WorkerDefinition;
  subConnectors: SubConnectorTools;
  openCallback: () => Promise<SignInCallback>;
  getScopes: () => readonly string[];
  /** Returns what else the worker must know of the identity's choices. */
  readMode: () => object;
  getConnector: () => AccountConnector;
}

function createParts(options: PartOptions) {
  const { credentials, definition, subConnectors, openCallback, getScopes } = options;
  const { name, label } = definition;
  const { pool, identityConnectorConfigOwner: store } = getMcpRuntime();
  const environment = {
    fetch: getNetworkRuntime().getFetch(),
    watchdog: orphanWatchdog,
    workingDirectory: ({ identityKey }: LocalIdentityScope) =>
      path.join(pathManager.getChatWorkspacePath(identityKey), 'connector-files', name),
  };
  const provider = new WorkerProvider({
    definition,
    store,
    pool,
    credentials,
    startWorker: (scope, record, signal) =>
      ConnectorWorker.start({
        scope,
        record,
        signal,
        script: path.join(applicationDirectory(), 'dist/connector-workers', options.script),
        environment,
        log,
      }),
    readRuntime: (scope) => ({
      oauthConfig: options.getConnector().readClient(scope),
      downloadsDir: getDownloadsDirectory(),
      ...options.readMode(),
    }),
    effectiveProxy: getEffectiveProxy(),
    getAllowedTools: (tools) => options.getConnector().getAllowedTools(tools),
    log,
  });
  const signIn = new WorkerSignIn({
    provider,
    label,
    openCallback,
    getScopes,
    openSignInPage: (url, signal) => getShell().app.openSignInPage(url, signal),
    language: getLanguage,
    log,
  });
  const lifecycle = {
    markInstalled: () => connectorLifecycle.markConnectorInstalled(name),
    markReady: () => connectorLifecycle.markConnectorReadyIfInstalled(name),
    markNotReady: () => connectorLifecycle.markConnectorNotReady(name),
    forget: () => connectorLifecycle.markConnectorUninstalled(name),
  };
  return { name, label, subConnectors, store, credentials, provider, signIn, lifecycle, log };
}
