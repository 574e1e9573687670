import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AccessSwitches } from '#shared/industry-editions/records.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';
import type { ModuleRefreshReceipt } from '../client-config/lanes/receipts.ts';
import type { ProfileOverrideService } from '../profile-override/profile-override-service.ts';
import {
  AppModePolicyService,
  parseOrganizationIndustryEditionPolicy,
  type PolicyAdoption,
  type PolicyScope,
} from './mode-policy.ts';

export interface PolicyCheckpointDeps {
  overrides: ProfileOverrideService;
  profile: AppProfileFacade;
  peekPersistedPolicy: (scope: PolicyScope) => AccessSwitches | undefined;
  /** Forces a refresh of the policy's module. Returns undefined if nothing can refresh it. */
  runAppModeAccessRefresh: (reason: string) => Promise<ModuleRefreshReceipt> | undefined;
  log: CategoryLogger;
}

interface Checkpoint {
  id: number;
  reason: string;
  epoch: number;
  open: boolean;
}

/** Keeps the organisation's access policy current, and the active mode within it. */
export class PolicyCheckpoints {
  readonly #deps: PolicyCheckpointDeps;
  readonly #modeClosed: Emitter<RuntimeMode>;
  #identity: { scope: PolicyScope; epoch: number } | undefined;
  #orgPolicyCheckpointSeq = 0;
  #orgPolicyCheckpoint: Checkpoint | undefined;

  readonly policy = new AppModePolicyService();
  /** Fires for each mode that an adopted policy switches off. */
  readonly onModeClosed: Emitter<RuntimeMode>['on'];

  constructor(deps: PolicyCheckpointDeps) {
    this.#deps = deps;
    this.#modeClosed = new Emitter((error) => deps.log.warn('Failed to close an app mode', error));
    this.onModeClosed = this.#modeClosed.on;
  }

  get current(): unknown {
    return this.#orgPolicyCheckpoint;
  }

  /** Starts from the stored policy, so that a mode can be chosen without waiting for the network. */
  seedModeAccessPolicy(scope: PolicyScope, epoch: number): void {
    this.#identity = { scope, epoch };
    const stored = scope.sourceAuthorityKey ? this.#peek(scope) : undefined;
    this.policy.seedAdopted(scope, stored, epoch);
    if (!scope.sourceAuthorityKey) return;
    const data = { hasPersistedPolicy: stored !== undefined };
    this.#deps.log.info('Industry access policy seeded before app mode selection', data);
  }

  endIdentity(): void {
    this.#identity = undefined;
    this.#orgPolicyCheckpoint = undefined;
  }

  /** Reads the policy from the network again. A later checkpoint replaces this one. */
  beginOrgPolicyCheckpoint(reason: string): void {
    this.#orgPolicyCheckpoint = undefined;
    if (!this.#identity?.scope.sourceAuthorityKey) return;
    const id = ++this.#orgPolicyCheckpointSeq;
    const checkpoint = { id, reason, epoch: this.#identity.epoch, open: true };
    this.#orgPolicyCheckpoint = checkpoint;
    this.#deps.log.info('Industry access calibration checkpoint opened', { reason, id });
    if (reason === 'system-resume') checkpoint.open = this.#adoptOrgPolicyAtCheckpoint(checkpoint);
    void this.#attachOrgPolicyNetworkResult(checkpoint);
  }

  async #attachOrgPolicyNetworkResult(checkpoint: Checkpoint): Promise<void> {
    const { runAppModeAccessRefresh, log } = this.#deps;
    // Of several checkpoints that open in a row, only the last sends a request.
    await Promise.resolve();
    if (checkpoint !== this.#orgPolicyCheckpoint) return;
    try {
      const receipt = await runAppModeAccessRefresh(`app-mode-policy-${checkpoint.reason}`);
      if (receipt) this.#handleOrgPolicyCheckpointResult(checkpoint, receipt);
      else checkpoint.open = false;
    } catch (error) {
      checkpoint.open = false;
      const data = { error: errorMessage(error) };
      log.warn('Industry access calibration failed to produce a receipt', data);
    }
  }

  #handleOrgPolicyCheckpointResult(checkpoint: Checkpoint, receipt: ModuleRefreshReceipt): void {
    const { origin, scope, outcome } = receipt;
    if (checkpoint !== this.#orgPolicyCheckpoint || !checkpoint.open) return;
    if (origin !== 'network') {
      const message = 'Industry access calibration kept eligibility: no network result';
      return this.#deps.log.info(message, { origin });
    }
    checkpoint.open = false;
    if (!this.#matchesPolicyScope(scope)) return;
    if (outcome.kind === 'applied' || outcome.kind === 'unchanged') {
      const policy = parseOrganizationIndustryEditionPolicy(outcome.projection);
      if (policy) this.#adoptOrgPolicyAtCheckpoint(checkpoint, { policy, rejected: false });
    } else if (outcome.kind === 'failed' && outcome.failureKind === 'authorization-rejected') {
      this.#adoptOrgPolicyAtCheckpoint(checkpoint, { policy: undefined, rejected: true });
    }
  }

  /** Without a result, it adopts what the regular refreshes have stored. Returns false for an ended identity. */
  #adoptOrgPolicyAtCheckpoint(checkpoint: Checkpoint, result?: PolicyAdoption): boolean {
    const { overrides, profile } = this.#deps;
    if (!this.#identity) return false;
    const { scope } = this.#identity;
    const stored = result || this.policy.isRejected ? undefined : this.#peek(scope);
    const adoption = result ?? (stored && { policy: stored, rejected: false });
    if (!adoption) return true;
    const previousIds = overrides.selectableModeIds;
    if (!this.policy.adopt(scope, adoption, checkpoint.epoch)) return false;
    const currentIds = overrides.selectableModeIds;
    if (currentIds.includes(profile.appModeId)) {
      overrides.restorePreferredModeAfterReopen(previousIds, currentIds, checkpoint);
    } else {
      // The stored choice stays, so that the mode returns when the organisation opens it again.
      overrides.applyRemoteEffectiveMode(profile.defaultModeId, false);
    }
    overrides.publishSnapshotIfChanged();
    for (const mode of profile.runtimeModes) {
      if (this.policy.isModeSwitchedOff(mode)) this.#modeClosed.emit(mode);
    }
    return true;
  }

  #matchesPolicyScope(scope: PolicyScope | undefined): boolean {
    const own = this.#identity?.scope;
    const fields = ['accountId', 'orgId', 'sourceAuthorityKey'] as const;
    return own !== undefined && fields.every((field) => scope?.[field] === own[field]);
  }

  #peek(scope: PolicyScope): AccessSwitches | undefined {
    try {
      return this.#deps.peekPersistedPolicy(scope);
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to peek persisted industry access policy', data);
      return undefined;
    }
  }
}
