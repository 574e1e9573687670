import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { mergeRuntime } from '#shared/profile/merge.ts';
import type {
  IndustryEditionSnapshot,
  ModeChange,
  ModeContext,
  ModeSnapshot,
  ProfileOverridePayload,
  PublicationSource,
} from '#shared/profile/override-payload.ts';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import {
  type AppModePorts,
  type IndustrySelection,
  isInModeAudience,
  localAppModePorts,
  type OverrideIdentity,
} from './app-mode-ports.ts';
import type { OverrideEnvelope } from './override-documents.ts';
import { createRendererSafeProjection } from './renderer-projection.ts';
import { parseStandardSecurityPolicyProfileOverride } from './security-policy.ts';
import {
  type MirtSidebarSettings,
  withMirtSidebarSettings,
  withoutMirtSidebarSettings,
} from './sidebar-settings.ts';

export interface OverridePublisherDeps {
  profile: AppProfileFacade;
  /** Sends the payload to every window. */
  broadcast: (payload: ProfileOverridePayload) => void;
  log: CategoryLogger;
}

/** The layers of the effective override, lowest first. */
interface OverrideLayers {
  bundledOverride?: ProfileRuntime;
  currentEnvelope?: OverrideEnvelope;
  standardSecurityOverride?: ProfileRuntime;
}

const noIndustryEditions: IndustryEditionSnapshot = {
  industryEditionSelection: { options: [], selectedIndustryCode: null, entryVisible: false },
  availableIndustryEditions: [],
  defaultIndustryCode: null,
};

/** Merges the overrides that reach the account into the profile, and publishes every change. */
export abstract class OverridePublisher {
  readonly #deps: OverridePublisherDeps;
  readonly #modeChanged: Emitter<ModeChange>;
  #layers: OverrideLayers = {};
  #sidebarSettings: MirtSidebarSettings = {};
  #lastPublishedSnapshot: ModeSnapshot | undefined;
  #lastPublishedModeChange: ModeChange | null = null;
  protected ports = localAppModePorts;
  protected identity: OverrideIdentity | undefined;
  /** Increases at each sign-out. Work from an earlier epoch is dropped. */
  protected identityEpoch = 0;
  protected snapshotRevision = 0;
  protected industrySelectionRevision = 0;
  protected modeContext: ModeContext | null = null;
  protected remoteIndustrySelection: IndustrySelection | undefined;

  readonly onAppModeChange: Emitter<ModeChange>['on'];

  constructor(deps: OverridePublisherDeps) {
    this.#deps = deps;
    this.#modeChanged = new Emitter((error) =>
      deps.log.debug('Failed to announce a mode change', error),
    );
    this.onAppModeChange = this.#modeChanged.on;
  }

  /** Connects features that are built on top of this service. */
  connect(ports: Partial<AppModePorts>): void {
    this.ports = { ...this.ports, ...ports };
  }

  getCurrentPayload(): ProfileOverridePayload {
    const snapshot = this.#buildSnapshot();
    const hasOverride = [
      ...Object.values(this.#layers),
      ...Object.values(this.#sidebarSettings),
    ].some(Boolean);
    if (!hasOverride) return { version: 0, override: null, snapshot };
    return {
      version: this.#layers.currentEnvelope?.version ?? this.#deps.profile.runtimeGeneration,
      override: createRendererSafeProjection(this.appProfileOverride()),
      snapshot,
    };
  }

  /** Returns false and changes nothing if the profile rejects the envelope. */
  applyEnvelope(envelope: OverrideEnvelope, source: string): boolean {
    const { log } = this.#deps;
    try {
      this.applyLayers({ ...this.#layers, currentEnvelope: envelope });
    } catch (error) {
      log.error('Failed to apply override', { source, error: errorMessage(error) });
      return false;
    }
    this.publishSnapshot();
    log.info('Override applied', { source, version: envelope.version, edition: envelope.edition });
    return true;
  }

  /** Applies the policy of the current organisation, or withdraws it if `policy` is null. */
  applyStandardSecurityPolicy(orgId: string, policy: unknown): boolean {
    if (!orgId || orgId !== this.identity?.orgId) return false;
    const parsed = parseStandardSecurityPolicyProfileOverride(policy ?? {});
    if (!parsed.success) return false;
    try {
      const standardSecurityOverride = parsed.value && { agent: parsed.value };
      this.applyLayers({ ...this.#layers, standardSecurityOverride });
    } catch {
      this.#deps.log.warn('Standard security policy projection rejected');
      return false;
    }
    this.publishSnapshot();
    return true;
  }

  /** Changes the sidebar settings that are named in `change`. They survive a sign-out. */
  applyMirtSidebarSettings(change: MirtSidebarSettings): void {
    const { text, officeAppsPosition } = this.#sidebarSettings;
    const held = { text, officeAppsPosition };
    if (isDeepStrictEqual({ ...held, ...change }, held)) return;
    this.#sidebarSettings = { ...held, ...change };
    this.applyLayers(this.#layers);
    this.publishSnapshot();
  }

  publishSnapshot(source: PublicationSource = 'other'): void {
    const { profile, broadcast } = this.#deps;
    this.snapshotRevision += 1;
    this.ports.reconcileRemoteControlPolicy();
    const last = this.#lastPublishedSnapshot;
    const hasModeChanged =
      last?.identityEpoch === this.identityEpoch && last.appModeId !== profile.appModeId;
    const modeChange = hasModeChanged ? { source, previousModeId: last.appModeId } : null;
    this.#lastPublishedModeChange = modeChange;
    // This is stored first, so that a listener that publishes does not announce the same change again.
    this.#lastPublishedSnapshot = this.#buildSnapshot();
    if (modeChange) this.#modeChanged.emit(modeChange);
    this.ports.setIndustryEditionState(this.#buildSnapshot());
    const payload = this.getCurrentPayload();
    this.#lastPublishedSnapshot = payload.snapshot;
    broadcast(payload);
  }

  /** Returns whether the identity may use the mode. The default mode is open to everyone. */
  isSelectableModeId(modeId: string): boolean {
    const { identity } = this;
    const mode = this.#deps.profile.runtimeModes.find(({ id }) => id === modeId);
    if (!mode || !identity) return false;
    return (
      mode.isDefault ||
      (isInModeAudience(mode, identity) && this.ports.isModeAllowed(mode, identity))
    );
  }

  /** Publishes only if the snapshot differs from the last one. The industry edition state is handed on anyway. */
  publishSnapshotIfChanged(): void {
    const snapshot = this.#buildSnapshot();
    if (isDeepStrictEqual(snapshot, this.#lastPublishedSnapshot))
      this.ports.setIndustryEditionState(snapshot);
    else this.publishSnapshot();
  }

  protected get modeSelectable(): boolean {
    return this.selectableModeIds.length > 1;
  }

  /** Undefined while industry editions are not active. */
  protected get industryEditions(): IndustryEditionSnapshot | undefined {
    return (
      this.identity &&
      this.ports.describeIndustryEditions(this.identity, this.remoteIndustrySelection)
    );
  }

  /** Replaces the layers. Throws and changes nothing if the profile rejects the result. */
  protected applyLayers(layers: OverrideLayers): void {
    this.#deps.profile.applyRemoteOverride(this.appProfileOverride(layers));
    this.#layers = layers;
  }

  protected appProfileOverride(layers = this.#layers): ProfileRuntime {
    const { bundledOverride = {}, currentEnvelope, standardSecurityOverride } = layers;
    const delivered = currentEnvelope && withoutMirtSidebarSettings(currentEnvelope.override);
    const effective = mergeRuntime(
      mergeRuntime(bundledOverride, delivered),
      standardSecurityOverride,
    );
    return withMirtSidebarSettings(effective, this.#sidebarSettings);
  }

  protected get holdsEnvelope(): boolean {
    return this.#layers.currentEnvelope !== undefined;
  }

  get selectableModeIds(): string[] {
    return this.#deps.profile.runtimeModes
      .map(({ id }) => id)
      .filter((id) => this.isSelectableModeId(id));
  }

  #buildSnapshot(): ModeSnapshot {
    return {
      identityScope: this.identity?.identityKey ?? null,
      identityEpoch: this.identityEpoch,
      appModeId: this.#deps.profile.appModeId,
      modeChange: this.#lastPublishedModeChange,
      snapshotRevision: this.snapshotRevision,
      modeSelectable: this.modeSelectable,
      selectableModeIds: this.selectableModeIds,
      ...(this.industryEditions ?? noIndustryEditions),
      industrySelectionRevision: this.industrySelectionRevision,
      modeContext: this.modeContext,
    };
  }
}
