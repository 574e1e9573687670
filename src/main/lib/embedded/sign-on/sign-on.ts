import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { SignedInView } from '#main/lib/apps/views/view-sign-on.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getSiteCredentials } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { webSignOn } from '#main/lib/remote-config/client-config/adapters/web-sign-on.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { AuthenticatedFrame, WorkbenchPackage } from '../workbenches/packages/types.ts';
import { type AuthenticatedView, FrameSignOn } from './frame-sign-on.ts';

const service = new LazyService(createFrameSignOn);

/**
 * Signs the user in to the sites that a view of a package shows in frames, until `signal` aborts. Call it before the view
 * loads. Sites that the market or the organisation does not allow stay signed out.
 */
export async function signInWorkbenchFrames(
  { manifest, allowedOrigins }: Pick<WorkbenchPackage, 'manifest' | 'allowedOrigins'>,
  view: Omit<AuthenticatedView, 'policy' | 'declaredSource'>,
): Promise<void> {
  const frames = (manifest.authenticatedFrames ?? []).filter(({ sessionOrigin }) =>
    allowedOrigins.includes(sessionOrigin),
  );
  if (frames.length === 0 || webSignOn.get().frameOrigins.length === 0) return;
  await service.get().open({
    ...view,
    policy: {
      policyId: `workbench:${manifest.id}`,
      origins: new Set(frames.map(({ sessionOrigin }) => sessionOrigin)),
      sessions: frames.map(({ bootstrapUrl }) => bootstrapUrl),
      reuseMs: findShortestReuse(frames),
    },
  });
}

/** Signs the user in to the sites that a view of an application declares. */
export async function signInAppViewFrames({
  page,
  documentId,
  appId,
  viewInstanceId,
  origins,
  isFrame,
  signal,
}: SignedInView): Promise<void> {
  if (webSignOn.get().frameOrigins.length === 0) return;
  await service.get().open({
    page,
    routeId: documentId,
    serverName: appId,
    sessionId: viewInstanceId,
    policy: {
      policyId: `app:${appId}:${origins.join()}`,
      origins: new Set(origins),
      sessions: origins.map((origin) => `${origin}/`),
    },
    declaredSource: { isCurrent: () => !signal.aborted, isFrame },
    signal,
  });
}

/** One site without a duration makes every view begin new sessions. */
function findShortestReuse(frames: readonly AuthenticatedFrame[]): number {
  const durations = frames.map((frame) => frame.ssoSessionReuseDuration?.milliseconds ?? 0);
  return Math.min(...durations);
}

function createFrameSignOn(): FrameSignOn {
  let fingerprint = '';
  const log = createCategoryLogger('WebSignOn');
  const signOn = new FrameSignOn({
    getStorage: () => getShell().session.sites,
    listAllowedOrigins: () => webSignOn.get().frameOrigins,
    useCredentials: (storage) =>
      getSiteCredentials().use(storage, captureLocalIdentityScope().identityKey),
    getIdentityFingerprint() {
      try {
        const { identityKey, activationId } = captureLocalIdentityScope();
        fingerprint = JSON.stringify([identityKey, activationId]);
      } catch (error) {
        // A credential that is being renewed does not end the sessions.
        if (!hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED')) fingerprint = '';
      }
      return fingerprint;
    },
    track: (event) => trackingService.track(event),
    log,
  });
  getAuthManagerV2()?.onAuthContextChanged(() => signOn.synchronizeIdentity());
  webSignOn.onChange(() => {
    signOn.synchronizePolicy().catch((error: unknown) => {
      log.warn('Failed to sign out of a site', { error: errorMessage(error) });
    });
  });
  return signOn;
}
