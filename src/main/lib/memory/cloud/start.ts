import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope, termOfIdentity } from '#main/auth/identity/scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { Lease } from '#main/lib/system/lease.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  CloudMemoryIdentityPendingError,
  connectCloudMemory,
  type InstructionsReviewService,
} from '../cloud-memory-access.ts';
import { listSkillSummaries } from '../reflection/reflection.ts';
import { retryCloudRemovals } from '../reminders/cloud-removals.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { createCloudMemoryAccess } from './active/access.ts';
import { ActiveCloudMemory, type CloudIdentity } from './active/active-cloud-memory.ts';
import { CloudMemoryMigrations } from './active/migration-status.ts';
import { type CloudMemoryClient, createCloudMemoryClient } from './client/cloud-memory-client.ts';
import { createEntrySelection } from './migration/select-entries.ts';
import {
  getCloudMemoryRolloutPolicy,
  isCloudMemoryRolloutConfirmed,
  onCloudMemoryRolloutChanged,
  registerCloudMemoryRolloutFeature,
} from './rollout.ts';
import { runCloudReflection } from './service/cloud-reflection.ts';

let active: ActiveCloudMemory | undefined;
let migrations: CloudMemoryMigrations | undefined;

function getActiveCloudMemory(): ActiveCloudMemory {
  active ??= new ActiveCloudMemory({
    captureIdentity,
    assertConfirmed,
    readRollout: (account) => ({
      policy: getCloudMemoryRolloutPolicy(
        account && { userId: account.accountId, orgId: account.orgId },
      ),
      isConfirmed: isCloudMemoryRolloutConfirmed(),
    }),
    createClient,
    selectEntries: (entries, core) => createEntrySelection(getUtilityModelClient())(entries, core),
    reflect: (service, request) =>
      runCloudReflection(
        { models: getUtilityModelClient(), listSkills: listSkillSummaries },
        service,
        request,
      ),
    askConsent: (agent) => getCloudMemoryMigrations().askOnce(agent),
    onSynchronised: retryCloudRemovals,
    isOwnershipConfirmed: new AwarenessIdentityContext().isIdentityMode,
  });
  return active;
}

export function getCloudMemoryMigrations(): CloudMemoryMigrations {
  migrations ??= new CloudMemoryMigrations({
    active: getActiveCloudMemory(),
    captureAccount: captureIdentity,
  });
  return migrations;
}

/** Keeps the memory of accounts that may use it in the cloud, until disposed. */
export function startCloudMemory(): Dispose {
  const cloud = getActiveCloudMemory();
  const accounts = getAuthManagerV2();
  const reconsider = (): void => void cloud.reconsider(DEFAULT_AGENT_NAME);
  const syncInForeground = (): void => {
    if (!accounts.localIdentity.pausedScope) cloud.requestCloudMemorySync('foreground');
  };
  const syncOnFocus = (window: ShellWindow): void => {
    window.onFocusChanged((isFocused) => {
      if (isFocused) syncInForeground();
    });
  };
  const { power, windows } = getShell();
  // The main window is open before this starts.
  windows.all().forEach(syncOnFocus);
  const disposals = [
    connectCloudMemory({ ...createCloudMemoryAccess(cloud), instructionsReview }),
    addGateFeature((scope) => registerCloudMemoryRolloutFeature(scope)),
    onCloudMemoryRolloutChanged(reconsider),
    windows.onCreated(syncOnFocus),
    power.onResumed(syncInForeground),
    accounts.onLocalIdentityStatusChanged(() => {
      // A paused identity comes back, so its memory must not fall back to files that are out of use.
      if (accounts.localIdentity.pausedScope) cloud.resetActiveServices(true);
      else reconsider();
    }),
    () => cloud.resetActiveServices(false),
  ];
  reconsider();
  return () => disposeAll(disposals);
}

function captureIdentity(): CloudIdentity | undefined {
  const accounts = getAuthManagerV2();
  const scope = accounts.localIdentity.activeScope;
  const snapshot =
    accounts.getAuthRuntimeContextSnapshot() ?? accounts.getAuthRuntimeLaunchContextSnapshot();
  const baseUrl = getBaseUrl();
  if (!scope || !snapshot || !baseUrl) return undefined;
  return { scope, accountId: snapshot.accountId, orgId: snapshot.orgId, baseUrl };
}

function getBaseUrl(): string | undefined {
  return AppProfile.bizSource('memory', 'apiBaseUrl') || undefined;
}

function assertConfirmed({ scope }: CloudIdentity): void {
  const assertIdentity = (): void => assertLocalIdentityScope(scope);
  assertIdentity();
  const accounts = getAuthManagerV2();
  if (accounts.isIdentityCalibrated()) return;
  throw new CloudMemoryIdentityPendingError(
    assertIdentity,
    () =>
      new Promise((resolve) => {
        const unsubscribe = accounts.onAuthContextCommitted(() => {
          unsubscribe();
          resolve();
        });
      }),
  );
}

function createClient(identity: CloudIdentity): CloudMemoryClient {
  const context = {
    fetch: getNetworkRuntime().getFetch(),
    lease: new Lease(termOfIdentity(identity.scope)),
  };
  return createCloudMemoryClient(getAuthManagerV2(), identity.baseUrl, context, identity);
}

const instructionsReview: InstructionsReviewService = {
  getBaseUrl,
  getAccount(mode) {
    const accounts = getAuthManagerV2();
    const snapshot =
      mode === 'save'
        ? accounts.getAuthRuntimeLaunchContextSnapshot()
        : accounts.getAuthRuntimeContextSnapshot();
    return snapshot ? { userId: snapshot.accountId, orgId: snapshot.orgId ?? '' } : undefined;
  },
  async submit({ id, ...instructions }) {
    const identity = captureIdentity();
    if (!identity) throw new Error('Cloud memory unavailable');
    return createClient(identity).submitInstructions(id, instructions);
  },
};
