import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import type {
  IndustryEditionSnapshot,
  ModeContext,
  ModeSnapshot,
} from '#shared/profile/override-payload.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

/** The account whose override is held. */
export interface OverrideIdentity {
  identityKey: string;
  accountId: string;
  orgId?: string;
  edition: AppEdition;
}

/** The app-mode profile that the account service keeps. */
export interface AppModeRemoteProfile {
  /** The mode that the server has chosen, or null if it leaves the choice to the application. */
  effectiveModeId: string | null;
  context: ModeContext;
}

/** Reads and changes the mode that the server keeps for the account. Both operations throw on failure. */
export interface RemoteModeClient {
  fetch: () => Promise<AppModeRemoteProfile>;
  patch: (preferences: Record<string, unknown>) => Promise<AppModeRemoteProfile>;
}

/** The industry edition last observed from the server or the user, at a monotonic time. */
export interface IndustrySelection {
  code: string;
  observedAt: number;
}

/** What app modes need from features that are built on top of the profile override. */
export interface AppModePorts {
  /** Returns undefined if the server keeps no mode for the account, which is then stored on this device. */
  remote: (identity: OverrideIdentity) => RemoteModeClient | undefined;
  /** Called before a mode is chosen for a new identity, so that the organisation's access policy can be seeded. */
  onIdentityStarted: (identity: OverrideIdentity, identityEpoch: number) => void;
  /** Returns whether the organisation's access policy allows a mode that the edition admits. */
  isModeAllowed: (mode: RuntimeMode, identity: OverrideIdentity) => boolean;
  /** Returns the organisation policy checkpoint that is current. Only its identity is compared. */
  currentOrgPolicyCheckpoint: () => unknown;
  invalidateOrgPolicyCheckpoint: () => void;
  /** Returns undefined while industry editions are not active for the identity. */
  describeIndustryEditions: (
    identity: OverrideIdentity,
    selection: IndustrySelection | undefined,
  ) => IndustryEditionSnapshot | undefined;
  /** `isKnown` says whether a runtime mode has the code as its id. */
  isBuiltInIndustryEdition: (code: string, isKnown: boolean) => boolean;
  setIndustryEditionState: (snapshot: ModeSnapshot) => void;
  countAppModeRunningTasks: () => number;
  reconcileRemoteControlPolicy: () => void;
}

/** Describes a product with local modes only, no access policy and no industry editions. */
export const localAppModePorts: AppModePorts = {
  remote: () => undefined,
  onIdentityStarted() {},
  isModeAllowed: () => true,
  currentOrgPolicyCheckpoint: () => undefined,
  invalidateOrgPolicyCheckpoint() {},
  describeIndustryEditions: () => undefined,
  isBuiltInIndustryEdition: (_code, isKnown) => isKnown,
  setIndustryEditionState() {},
  countAppModeRunningTasks: () => 0,
  reconcileRemoteControlPolicy() {},
};

/** Returns whether the package offers a mode to the identity's edition. */
export function isInModeAudience(mode: RuntimeMode, { edition, orgId }: OverrideIdentity): boolean {
  const isExcluded =
    mode.audienceExclusions.includes('torvaneOrganization') && isTorvaneOrganization(orgId);
  return !isExcluded && mode.audiences.some((audience) => audience === edition.tier);
}
