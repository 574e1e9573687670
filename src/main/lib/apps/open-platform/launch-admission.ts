import path from 'node:path';
import type { Term } from '#main/lib/system/lease.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { OPEN_PLATFORM_DIRECTORY, OPEN_PLATFORM_PROVIDER } from '../constants.ts';
import { captureHostIdentityLease } from '../identity/host-identity.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import { OpenPlatformHttpError } from './http-client.ts';
import { AppAuthorizationAdmission, InstalledLaunchGrants, isRefusal } from './launch-grants.ts';
import type { OpenPlatformSession, OpenPlatformSessions } from './sessions.ts';

/** An installed application, as far as its launch depends on it. */
type LaunchableApp = Pick<
  ManagementItem,
  'appId' | 'installationId' | 'operationId' | 'revision' | 'enabled' | 'installationSource'
>;

type RunnableApp = Pick<LaunchableApp, 'appId' | 'installationId' | 'installationSource'> & {
  readonly manifest: { readonly name: string };
};

/** The host of the identity's applications. */
export interface LaunchHost {
  /** `host` is another object after each change of the identity. */
  readonly readIdentity: () => {
    readonly ready: boolean;
    readonly host: unknown;
    readonly generation: number;
  };
  /** Returns an installed application, also a disabled one. */
  readonly findInstalled: (appId: string) => LaunchableApp | undefined;
}

interface LaunchOptions extends Term {
  /** The installation that the caller has seen. */
  readonly installationId?: string;
  readonly revision?: string;
}

interface CachedAdmission {
  readonly session: OpenPlatformSession;
  readonly admission: AppAuthorizationAdmission;
}

/** Decides whether applications from the open platform may still launch. */
export class OpenPlatformLaunchAdmission {
  readonly #sessions: Pick<OpenPlatformSessions, 'open'>;
  readonly #host: LaunchHost;
  #cached: CachedAdmission | undefined;

  constructor(sessions: Pick<OpenPlatformSessions, 'open'>, host: LaunchHost) {
    this.#sessions = sessions;
    this.#host = host;
  }

  /** Returns the admission of the signed-in account. */
  getAppAuthorizationAdmission(): CachedAdmission {
    const session = this.#sessions.open();
    if (this.#cached?.session === session) return this.#cached;
    const { root } = captureHostIdentityLease();
    const directory = path.join(root, OPEN_PLATFORM_DIRECTORY, 'launch-grants');
    const grants = new InstalledLaunchGrants(directory, session);
    this.#cached = { session, admission: new AppAuthorizationAdmission(session, grants) };
    return this.#cached;
  }

  /** Throws unless the application may launch now. Only those from the open platform need its permission. */
  async assertInstalledAppCanLaunch(appId: string, options: LaunchOptions = {}): Promise<void> {
    const identity = this.#host.readIdentity();
    const app = this.#host.findInstalled(appId);
    if (!app) return;
    const platformId = readPlatformAppId(app);
    if (platformId === undefined) return;
    const unchanged = { assertCurrent: () => this.#assertUnchanged(identity, app, options) };
    const { admission, session } = this.getAppAuthorizationAdmission();
    const lease = session.lease.with(options, unchanged);
    lease.assertCurrent();
    const installation = { appId: platformId, installationId: app.installationId };
    const complete = await admission.authorizeInstallation(installation, lease);
    await complete?.();
    // The caller launches the application now.
    lease.assertCurrent();
  }

  /** Throws `PERMISSION_DENIED` unless the code of the application may run now. The message says what to do. */
  async assertMayRun(app: RunnableApp, signal?: AbortSignal): Promise<void> {
    const appId = readPlatformAppId(app);
    if (appId === undefined) return;
    const { installationId, manifest } = app;
    try {
      const { admission } = this.getAppAuthorizationAdmission();
      const installation = { appId, installationId };
      const complete = await admission.authorizeInstallation(installation, { signal });
      await complete?.();
    } catch (error) {
      signal?.throwIfAborted();
      const isWithdrawn = error instanceof OpenPlatformHttpError && isRefusal(error.status);
      const message = isWithdrawn
        ? `“${manifest.name}” may not use the user’s account, so it does not run. The user can allow it: click “Apps”, then “${manifest.name}”, and choose “Access to your account” in the menu beside its name.`
        : `The open platform cannot be reached, which has to confirm that “${manifest.name}” may use the user’s account. Check the connection, then try again.`;
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
  }

  #assertUnchanged(
    identity: ReturnType<LaunchHost['readIdentity']>,
    app: LaunchableApp,
    { installationId = app.installationId, revision = app.revision }: LaunchOptions,
  ): void {
    const { ready, host, generation } = this.#host.readIdentity();
    const current = this.#host.findInstalled(app.appId);
    const isSame =
      ready &&
      host === identity.host &&
      generation === identity.generation &&
      current?.operationId === app.operationId &&
      [app.installationId, installationId].every((id) => id === current.installationId) &&
      revision === current.revision;
    if (!isSame) throw new OpenPlatformHttpError('installation_changed');
    if (!current.enabled) throw new OpenPlatformHttpError('app_disabled');
  }
}

/** Returns the platform's id of an application that was installed from there. */
export function readPlatformAppId({
  appId,
  installationSource: source,
}: Pick<LaunchableApp, 'appId' | 'installationSource'>): string | undefined {
  if (source?.provider !== OPEN_PLATFORM_PROVIDER) return undefined;
  return typeof source.appId === 'string' ? source.appId : appId;
}
