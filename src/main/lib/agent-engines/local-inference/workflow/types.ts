import type { Dispose } from '#shared/async/disposable.ts';
import type {
  ArtifactDisposition,
  LocalInferenceFailure,
  LocalInferencePhase,
  LocalInferenceSetup,
  SetupControlAction,
} from '#shared/local-inference/setup-state.ts';
import type {
  ArtifactManifest,
  ArtifactProgressEvent,
  InstalledArtifacts,
} from '../artifacts/types.ts';
import type {
  DeviceSnapshot,
  PreflightReport,
  RuntimeEndpoint,
  RuntimeStatus,
} from '../server/types.ts';

export interface EligibilityCheck {
  profileId: string;
  requirement: string;
  expected: string | number;
  actual: string | number | undefined;
}

export interface EligibilityResult {
  eligible: boolean;
  reason: 'policy_disabled' | 'no_enabled_profile' | 'matched' | 'not_allowlisted';
  policyVersion: string;
  matchedProfileId?: string;
  failedChecks: readonly EligibilityCheck[];
}

export interface LocalInferenceHealth {
  service: { status: 'passed' | 'failed'; checkedAt: number };
}

export interface LocalInferenceWorkflowState {
  phase: LocalInferencePhase;
  /** Whether the user chose to run a model on this device. */
  selected: boolean;
  updatedAt: number;
  device?: DeviceSnapshot;
  eligibility?: EligibilityResult;
  preflight?: PreflightReport;
  manifest?: ArtifactManifest;
  /** Set only for a complete, verified installation. */
  artifacts?: InstalledArtifacts;
  artifactDisposition?: ArtifactDisposition;
  /** Set only while the server runs. */
  endpoint?: RuntimeEndpoint;
  health?: LocalInferenceHealth;
  progress?: ArtifactProgressEvent;
  error?: LocalInferenceFailure;
}

export type LocalInferenceEvent =
  | { type: 'state_changed'; at: number; state: LocalInferenceWorkflowState }
  | { type: 'progress'; at: number; phase: LocalInferencePhase; progress: ArtifactProgressEvent };

/** What the workflow needs of the artifact installer. */
export interface WorkflowArtifacts {
  /** Returns the installation of this manifest if its ready receipt is there and its files verify. */
  restore(
    manifest: ArtifactManifest,
    installDirectory: string,
    signal: AbortSignal,
  ): Promise<InstalledArtifacts | undefined>;
  /** Downloads, verifies and publishes the runtime and the model. */
  prepare(request: {
    manifest: ArtifactManifest;
    installDirectory: string;
    signal: AbortSignal;
    /** Runs once, when all downloads are there and the runtime is about to be unpacked. */
    onInstalling: () => void;
  }): Promise<InstalledArtifacts>;
  pause(): void;
  resume(): void;
  /** Cancels a running preparation, and waits until it has ended. */
  cancel(): Promise<void>;
  remove(installDirectory: string): Promise<void>;
  onProgress(listener: (progress: ArtifactProgressEvent) => void): Dispose;
}

/** What the workflow needs of the server process. */
export interface WorkflowRuntime {
  /** Starts the server and returns its address, before its health is known. */
  start(request: {
    manifest: ArtifactManifest;
    artifacts: InstalledArtifacts;
    device?: DeviceSnapshot;
    signal: AbortSignal;
  }): Promise<RuntimeEndpoint>;
  stop(): Promise<void>;
  onStatus(listener: (status: RuntimeStatus) => void): Dispose;
}

export interface RuntimeSnapshot {
  /** "unavailable" when the product cannot serve on this device at all. */
  phase: LocalInferencePhase | 'unavailable';
  errorCode?: string;
}

/** Throws when the caller of a longer operation is no longer current. */
export type CurrentCheck = () => void;

/** The model on this device, for model routes, sessions and the set-up dialog. */
export interface LocalInferenceProductService {
  getModelId(): string;
  getRuntimeSnapshot(): RuntimeSnapshot;
  getState(): LocalInferenceWorkflowState;
  /** Verifies the installed files and starts the server. `allowRetry` also does so after a failure. */
  restoreInstalledRuntime(
    check: CurrentCheck,
    options: { allowRetry: boolean },
  ): Promise<RuntimeSnapshot>;
  dispose(): Promise<void>;
}

/** The product with what its set-up dialog controls. The operations return whether they succeeded. */
export interface LocalInferenceProduct extends LocalInferenceProductService {
  getSetup(): LocalInferenceSetup;
  readonly onSetupChanged: (listener: (setup: LocalInferenceSetup) => void) => Dispose;
  /** Reads the description of a model from a folder or an https address, and offers this model from now on. */
  setModelSource(address: string): Promise<void>;
  /** Continues the set-up up to the running server. */
  run(): Promise<boolean>;
  /** Cancels the set-up while it is active, and otherwise stops the server. */
  cancel(): Promise<boolean>;
  control(action: SetupControlAction): Promise<boolean>;
  stop(): Promise<void>;
}
