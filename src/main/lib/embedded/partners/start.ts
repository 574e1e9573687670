import { createHash } from 'node:crypto';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getFlickoTestTicketCookie } from '#main/lib/config/device-environment/secrets.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { MountLeases } from '#main/lib/embedded/embedded-apps/guests/mount-leases.ts';
import { getExternalLinkOpener } from '#main/lib/in-app-browser/links/open-external.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  flickoWorkspaceFlag,
  isFlickoWorkspaceEnabled,
} from '#main/lib/remote-config/gates/flicko-workspace.ts';
import { exposeFeatureFlag, type FlagSource } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { materialLibraryFlag, partnerCanvasFlag } from '#shared/partners/materials.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { CanvasGuests } from './canvas/canvas-guests.ts';
import { MaterialContainer } from './materials/material-container.ts';
import { MaterialMembers } from './materials/members.ts';

/** Tells the windows whether the deployment has configured its partners' sites. Nothing else starts before a call. */
export function exposePartnerFlags(): Dispose {
  const follow = (get: () => boolean): FlagSource<boolean> => ({
    get,
    onChange: (listener) => {
      const subscriptions = [
        flickoWorkspaceFlag.onChange(listener),
        AppProfile.onRuntimeChange(listener),
      ];
      return () => disposeAll(subscriptions);
    },
  });
  const flags = [
    exposeFeatureFlag(partnerCanvasFlag, follow(isCanvasOffered)),
    exposeFeatureFlag(
      materialLibraryFlag,
      follow(() => getMaterialPartition() !== undefined),
    ),
  ];
  return () => disposeAll(flags);
}

function isCanvasOffered(): boolean {
  const { flicko } = AppProfile.policy;
  const isConfigured = flicko.configuration().url !== undefined;
  return isConfigured && flicko.isEntryEnabled() && isFlickoWorkspaceEnabled();
}

let canvasGuests: CanvasGuests | undefined;

export function getCanvasGuests(): CanvasGuests {
  return (canvasGuests ??= createCanvasGuests());
}

function createCanvasGuests(): CanvasGuests {
  const { guests, dialogs } = getShell();
  const leases = new MountLeases(getAuthManagerV2());
  return new CanvasGuests({
    guests,
    readConfiguration() {
      const { url, partnerId, environment } = AppProfile.policy.flicko.configuration();
      if (url === undefined || !isCanvasOffered()) throw new CodedError('PARTNER_NOT_CONFIGURED');
      const ticketCookie = environment === 'test' ? getFlickoTestTicketCookie() : undefined;
      return { url, partnerId, ticketCookie };
    },
    createLease: () => leases.create(),
    chooseFiles: (window, { many }) => dialogs.open(window, { kind: 'file', many }),
    openExternal: (url) => getExternalLinkOpener().openResolvedExternal(url),
    log: createCategoryLogger('PartnerCanvas'),
  });
}

/** Returns the storage of the library for the signed-in identity, if it may use it. */
function getMaterialPartition(): string | undefined {
  if (AppProfile.policy.materialLibraryOrigin() === undefined) return undefined;
  const { scope } = getAuthManagerV2().getLocalIdentityStatus();
  if (!scope) return undefined;
  return `persist:material-${createHash('sha256').update(scope.identityKey).digest('hex').slice(0, 32)}`;
}

interface MaterialLibrary {
  container: MaterialContainer;
  members: MaterialMembers;
}

let materialLibrary: MaterialLibrary | undefined;

export function getMaterialLibrary(): MaterialLibrary {
  return (materialLibrary ??= createMaterialLibrary());
}

function createMaterialLibrary(): MaterialLibrary {
  const { guests, dialogs } = getShell();
  const accounts = getAuthManagerV2();
  const log = createCategoryLogger('MaterialLibrary');
  return {
    container: new MaterialContainer({
      guests,
      getPartition: getMaterialPartition,
      getOrigin() {
        const origin = AppProfile.policy.materialLibraryOrigin();
        if (origin === undefined) throw new CodedError('PARTNER_NOT_CONFIGURED');
        return origin;
      },
      hostVersion: getApplicationVersion(),
      isCalibrated: () => accounts.isIdentityCalibrated(),
      fetchToken: () => accounts.ensureFreshAccessToken(),
      onAuthContextChanged: accounts.onAuthContextChanged,
      chooseTarget: (name) => dialogs.save(null, { name }),
      report: (outcome) => log.info('Material view read', { outcome }),
      log,
    }),
    members: new MaterialMembers({
      service: createServiceClient({
        baseUrl: () => new URL('/api/v1/materials', getOpenApiBaseUrl()).href,
      }),
      getIdentity: () =>
        accounts.isIdentityCalibrated() ? captureLocalIdentityScope().identityKey : undefined,
      log,
    }),
  };
}
