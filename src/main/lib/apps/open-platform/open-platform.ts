import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { AUTHORIZATION_REVOCATION_PENDING } from '#shared/apps/open-platform.ts';
import type { AppViewAuthorization } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  captureCurrentHostIdentityLease,
  runWithHostIdentityLease,
} from '../identity/host-identity.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { AppPackageLifecycle } from '../packages/lifecycle/package-lifecycle.ts';
import { getNkappAdmission } from '../market/platform-gate.ts';
import {
  AuthorizationCodes,
  type AuthorizationTarget,
  type AuthorizedDocument,
} from './authorization-codes.ts';
import { AppAuthorizationWorkflow } from './authorization-workflow.ts';
import { createDeploymentSources } from './deployment.ts';
import { OpenPlatformInstallWorkflow, type PackageHost } from './install-workflow.ts';
import { OpenPlatformLaunchAdmission, readPlatformAppId } from './launch-admission.ts';
import { type OpenPlatformSessionDeps, OpenPlatformSessions } from './sessions.ts';

interface ConnectedHost extends Omit<PackageHost, 'findPackage' | 'install'> {
  /** Ends the views and the code of an application that may no longer use the account. */
  readonly endApplication: (app: ManagementItem) => void;
  readonly lifecycle: Pick<AppPackageLifecycle, 'managementSnapshot' | 'install'>;
}

type ViewDocument = Omit<AuthorizedDocument, 'target' | 'tester'> & { readonly appId: string };

interface Deps extends OpenPlatformSessionDeps {
  readonly areUserAppsEnabled: () => boolean;
  readonly platform?: string;
  readonly arch?: string;
}

/** The open platform, where users find applications and decide what these may do for them. */
export class OpenPlatform {
  readonly sessions: OpenPlatformSessions;
  readonly launches: OpenPlatformLaunchAdmission;
  readonly codes: AuthorizationCodes;
  readonly installs: OpenPlatformInstallWorkflow;
  readonly authorization: AppAuthorizationWorkflow;
  #host: ConnectedHost | undefined;
  #generation = 0;

  constructor(deps: Deps) {
    const sessions = new OpenPlatformSessions(deps);
    this.sessions = sessions;
    this.launches = new OpenPlatformLaunchAdmission(sessions, {
      readIdentity: () => ({
        ready: this.#host !== undefined,
        host: this.#host,
        generation: this.#generation,
      }),
      findInstalled: (appId) => this.#findInstalled(appId),
    });
    this.codes = new AuthorizationCodes({
      readOrigin: () => sessions.captureOpenPlatformEnvironment()?.deployment.webOrigin,
      openSession: () => sessions.open(),
    });
    this.installs = new OpenPlatformInstallWorkflow({
      ...deps,
      sessions,
      launches: this.launches,
      readHost: () => this.#readPackageHost(),
    });
    this.authorization = new AppAuthorizationWorkflow({
      openPorts: () => {
        const { session, admission } = this.launches.getAppAuthorizationAdmission();
        return { session, clearLaunchGrant: (appId) => admission.grants.clear(appId) };
      },
      revokeDocuments: (appId, origin) => {
        const { items = [] } = this.#host?.lifecycle.managementSnapshot ?? {};
        for (const app of items) {
          const isRevoked =
            readPlatformAppId(app) === appId && app.installationSource?.origin === origin;
          if (isRevoked) this.#host?.endApplication(app);
        }
        this.codes.revokeStandardAppAuthorization(appId, origin);
      },
      assertInstallOperation: (...operation) => this.installs.assertOperation(...operation),
    });
  }

  /** Connects the applications of the active identity, until they are disposed. */
  connectHost(host: ConnectedHost): Dispose {
    this.#host = host;
    this.#generation += 1;
    return () => {
      if (this.#host === host) this.#host = undefined;
    };
  }

  /**
   * Registers the document of a view. Returns what it may know about authorization codes, which only applications from
   * the platform get.
   */
  registerDocument({ appId, ...document }: ViewDocument): AppViewAuthorization | undefined {
    const app = this.#findInstalled(appId);
    const target = app && readAuthorizationTarget(app);
    if (!target) return undefined;
    this.codes.registerStandardAppHttpDocument({ ...document, target });
    const { authorizationCode, ...more } = this.codes.withAuthorizationCode(
      document.documentId,
      {},
    );
    return authorizationCode && { authorizationCode, ...more };
  }

  /** Withdraws what the user has allowed an application that was removed. Returns the warnings, and never fails. */
  async revokeRemoved(
    app: Pick<ManagementItem, 'appId' | 'installationSource'>,
  ): Promise<readonly string[]> {
    const appId = readPlatformAppId(app);
    if (appId === undefined) return [];
    const owner = { id: 'removal' };
    try {
      return await runWithHostIdentityLease(captureCurrentHostIdentityLease(), () =>
        this.authorization.revokeForUninstall(appId, owner),
      );
    } catch {
      // The identity has changed. The application is removed all the same.
      return [AUTHORIZATION_REVOCATION_PENDING];
    }
  }

  #readPackageHost(): PackageHost | undefined {
    if (this.#host?.lifecycle.managementSnapshot.status !== 'ready') return undefined;
    const { lifecycle, ...host } = this.#host;
    return {
      ...host,
      findPackage: (appId) => this.#findInstalled(appId),
      install: (...request) => lifecycle.install(...request),
    };
  }

  #findInstalled(appId: string): ManagementItem | undefined {
    const { items = [] } = this.#host?.lifecycle.managementSnapshot ?? {};
    return items.find((item) => item.appId === appId);
  }
}

function readAuthorizationTarget(app: ManagementItem): AuthorizationTarget | undefined {
  const appId = readPlatformAppId(app);
  const { installationSource: source, name, iconUrl } = app;
  if (appId === undefined || typeof source?.origin !== 'string') return undefined;
  return { appId, origin: source.origin, name, ...(iconUrl !== undefined && { iconUrl }) };
}

let platform: OpenPlatform | undefined;

export function getOpenPlatform(): OpenPlatform {
  if (platform) return platform;
  const accounts = getAuthManagerV2();
  platform = new OpenPlatform({
    accounts,
    deployment: createDeploymentSources(accounts),
    onProfileChanged: (listener) => AppProfile.onRuntimeChange(listener),
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    areUserAppsEnabled: () => getNkappAdmission().read().userAppsEnabled,
  });
  return platform;
}
