import { delay, untilAborted } from '#shared/async/abort.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalInferencePhase } from '#shared/local-inference/setup-state.ts';
import type {
  ArtifactManifest,
  ArtifactProgressEvent,
  InstalledArtifacts,
} from '../artifacts/types.ts';
import { aggregateArtifactSetProgress } from '../artifacts/artifact-progress.ts';
import type {
  DeviceSnapshot,
  PreflightReport,
  PreflightRequirements,
  RuntimeStatus,
} from '../server/types.ts';
import { checkLocalInferenceEligibility, type EligibilityPolicy } from './eligibility.ts';
import type { HealthCheck } from './server-health.ts';
import type { PersistedWorkflowState } from './state-file.ts';
import type {
  CurrentCheck,
  LocalInferenceEvent,
  LocalInferenceWorkflowState,
  WorkflowArtifacts,
  WorkflowRuntime,
} from './types.ts';

interface Deps {
  stateStore: {
    load(): Promise<PersistedWorkflowState | undefined>;
    save(state: PersistedWorkflowState): Promise<void>;
    clear(): Promise<void>;
  };
  deviceProbe: { inspect(): Promise<DeviceSnapshot> };
  prerequisites: {
    inspect(
      device: DeviceSnapshot,
      requirements: PreflightRequirements,
      signal: AbortSignal,
    ): Promise<PreflightReport>;
  };
  artifacts: WorkflowArtifacts;
  runtime: WorkflowRuntime;
  checkHealth: HealthCheck;
  /** Returns the manifest with a newer runtime, if there is one. */
  findUpdate?: () => Promise<ArtifactManifest | undefined>;
  /** Has later starts use the runtime that was found, which is installed now. */
  acceptUpdate?: () => Promise<void>;
  artifactManifest: ArtifactManifest;
  installDirectory: string;
  eligibilityPolicy: EligibilityPolicy;
  requirements: PreflightRequirements;
  now?: () => number;
}

type Changes = Partial<Omit<LocalInferenceWorkflowState, 'phase' | 'updatedAt'>>;

export const BUSY_PHASES: ReadonlySet<LocalInferencePhase> = new Set([
  'inspecting_device',
  'checking_environment',
  'restoring_artifacts',
  'preparing_artifacts',
  'paused',
  'installing_runtime',
  'starting_runtime',
  'checking_health',
]);

/** How long a failed start waits for the reason that the server's last output gives. */
const diagnosticsWaitMs = 3000;
const localCode = /^(?:DEVICE|LOCAL|WINDOWS)_/;
const noServer = { endpoint: undefined, health: undefined } satisfies Changes;

/** Leads from the inspection of the device over the downloads to a running model server, and back. */
export class LocalInferenceWorkflow {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #events = new Emitter<LocalInferenceEvent>();
  readonly #subscriptions: Dispose[];
  #state: LocalInferenceWorkflowState;
  #manifest: ArtifactManifest;
  /** What was installed before a newer runtime was found. */
  #replaced: ArtifactManifest | undefined;
  #operation: AbortController | undefined;
  #followProgress = (progress: ArtifactProgressEvent): void => this.publishProgress(progress);
  /** What `initialize` has verified. The next operation need not read gigabytes again. */
  #verified: InstalledArtifacts | undefined;
  #running: Promise<void> | undefined;
  #attempt: StartAttempt | undefined;
  /** Ends when aborted operations have let go of the files and the server. */
  #cleanup: Promise<unknown> = Promise.resolve();
  #saves: Promise<unknown> = Promise.resolve();
  #isSelectionSaved = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#manifest = deps.artifactManifest;
    this.#state = { phase: 'idle', selected: false, updatedAt: this.#now() };
    this.#subscriptions = [
      deps.runtime.onStatus((status) => this.handleRuntimeStatus(status)),
      deps.artifacts.onProgress((progress) => this.#followProgress(progress)),
    ];
  }

  readonly onEvent = (listener: (event: LocalInferenceEvent) => void): Dispose =>
    this.#events.on(listener);

  getState(): LocalInferenceWorkflowState {
    return this.#state;
  }

  /** Restores the user's choice and, if it still holds, the installed files. Does not start the server. */
  async initialize(): Promise<LocalInferenceWorkflowState> {
    const stored = await this.#deps.stateStore.load();
    if (!stored) return this.#state;
    this.#state = { ...this.#state, selected: stored.selected };
    this.#isSelectionSaved = stored.selected;
    const { selected, eligibility } = await this.inspectDevice();
    if (!selected || !eligibility?.eligible) return this.#state;
    return this.#operate('LOCAL_PREPARATION_FAILED', async (signal) => {
      const artifacts = await this.#restore(signal);
      signal.throwIfAborted();
      this.#verified = artifacts;
      this.#transition(artifacts ? 'stopped' : 'awaiting_confirmation', {
        ...noServer,
        manifest: this.#manifest,
        artifacts,
        artifactDisposition: artifacts && 'restored',
        progress: undefined,
        preflight: undefined,
        error: undefined,
      });
    });
  }

  inspectDevice(): Promise<LocalInferenceWorkflowState> {
    return this.#operate('DEVICE_PROBE_FAILED', async (signal) => {
      const isServerRunning = this.#state.endpoint !== undefined;
      this.#transition('inspecting_device', { ...noServer, error: undefined });
      // Nobody could reach or stop the server without its endpoint.
      if (isServerRunning) await this.#deps.runtime.stop();
      const device = await untilAborted(this.#deps.deviceProbe.inspect(), signal);
      signal.throwIfAborted();
      const eligibility = checkLocalInferenceEligibility(device, this.#deps.eligibilityPolicy);
      const phase = eligibility.eligible ? 'awaiting_confirmation' : 'ineligible';
      this.#transition(phase, { device, eligibility, manifest: this.#manifest });
    });
  }

  /** Checks what the installation needs. An unmet requirement is in the report and is no failure. */
  checkEnvironment(): Promise<LocalInferenceWorkflowState> {
    const { device, eligibility } = this.#state;
    if (!device || !eligibility?.eligible) return Promise.resolve(this.#state);
    return this.#operate('LOCAL_PREPARATION_FAILED', async (signal) => {
      this.#transition('checking_environment', { preflight: undefined, error: undefined });
      const { prerequisites, requirements } = this.#deps;
      const preflight = await untilAborted(
        prerequisites.inspect(device, requirements, signal),
        signal,
      );
      signal.throwIfAborted();
      this.#transition('awaiting_confirmation', { preflight });
    });
  }

  /** Installs what is missing and starts the server. */
  prepare(): Promise<LocalInferenceWorkflowState> {
    return this.#operate('LOCAL_PREPARATION_FAILED', async (signal) => {
      const manifest = this.#manifest;
      this.#transition('restoring_artifacts', {
        ...noServer,
        selected: true,
        manifest,
        artifacts: undefined,
        artifactDisposition: undefined,
        progress: undefined,
        error: undefined,
      });
      let artifacts = await this.#restore(signal);
      signal.throwIfAborted();
      const artifactDisposition = artifacts ? 'restored' : 'prepared';
      if (!artifacts) {
        this.#transition('preparing_artifacts');
        this.#followProgress = aggregateArtifactSetProgress(manifest, (progress) =>
          this.publishProgress(progress),
        );
        try {
          artifacts = await this.#deps.artifacts.prepare({
            manifest,
            installDirectory: this.#deps.installDirectory,
            signal,
            onInstalling: () => {
              if (!signal.aborted) this.#transition('installing_runtime');
            },
          });
        } catch (error) {
          if (this.#manifest === manifest) this.#keepInstalledVersion();
          throw error;
        }
      }
      if (this.#replaced && this.#manifest === manifest) {
        await this.#deps.acceptUpdate?.();
        this.#replaced = undefined;
      }
      signal.throwIfAborted();
      this.#change({ artifacts, artifactDisposition });
      await this.#startAndVerify(artifacts, signal);
    });
  }

  pause(): LocalInferenceWorkflowState {
    if (this.#state.phase === 'preparing_artifacts') {
      this.#deps.artifacts.pause();
      this.#transition('paused');
    }
    return this.#state;
  }

  resume(): LocalInferenceWorkflowState {
    if (this.#state.phase === 'paused') {
      this.#transition('preparing_artifacts');
      this.#deps.artifacts.resume();
    }
    return this.#state;
  }

  async start(): Promise<LocalInferenceWorkflowState> {
    const { artifacts } = this.#state;
    if (!artifacts) {
      const message = 'Local inference artifacts are not installed';
      throw new CodedError('LOCAL_ARTIFACTS_MISSING', { message });
    }
    return this.#operate('LOCAL_RUNTIME_START_FAILED', (signal) =>
      this.#startAndVerify(artifacts, signal),
    );
  }

  /**
   * Verifies the installed files and starts the server, without downloading anything. Calls `check` between the steps.
   * When it throws, the server is stopped again.
   */
  async restoreInstalledAndStart(check: CurrentCheck): Promise<LocalInferenceWorkflowState> {
    check();
    if (this.#state.phase === 'ready') return this.#state;
    if (!this.#state.eligibility?.eligible) {
      await this.inspectDevice();
      check();
      if (!this.#state.eligibility?.eligible) return this.#state;
    }
    let gone: { reason: unknown } | undefined;
    const checkCaller = (): void => {
      try {
        check();
      } catch (reason) {
        gone = { reason };
        throw reason;
      }
    };
    const state = await this.#operate('LOCAL_PREPARATION_FAILED', async (signal) => {
      this.#transition('restoring_artifacts', { ...noServer, error: undefined });
      this.#keepInstalledVersion();
      const artifacts = await this.#restore(signal);
      signal.throwIfAborted();
      const installation = { manifest: this.#manifest, artifacts } satisfies Changes;
      if (!artifacts) {
        this.#transition('awaiting_confirmation', {
          ...installation,
          artifactDisposition: undefined,
        });
        return;
      }
      this.#change({ ...installation, artifactDisposition: 'restored' });
      try {
        await this.#startAndVerify(artifacts, signal, checkCaller);
      } catch (error) {
        if (!gone) throw error;
        signal.throwIfAborted();
        this.#transition('stopped', { ...noServer, error: undefined });
      }
    });
    if (gone) throw gone.reason;
    return state;
  }

  /** Looks for a newer runtime. It is installed with the next preparation. */
  async checkForUpdates(): Promise<LocalInferenceWorkflowState> {
    const manifest = await this.#deps.findUpdate?.();
    if (!manifest || manifest.version === this.#manifest.version) return this.#state;
    this.#replaced ??= this.#manifest;
    this.#manifest = manifest;
    const isInstalledButIdle = this.#state.phase === 'stopped' && !this.#operation;
    if (isInstalledButIdle) {
      const outdated = { artifacts: undefined, artifactDisposition: undefined };
      this.#transition('awaiting_confirmation', { ...outdated, manifest, progress: undefined });
    }
    return this.#state;
  }

  async stop(): Promise<LocalInferenceWorkflowState> {
    const { phase } = this.#state;
    if (phase === 'stopped' || phase === 'idle') return this.#state;
    this.#abortOperation();
    this.#transition('stopping');
    try {
      await this.#deps.runtime.stop();
    } catch (error) {
      this.#fail(error, 'LOCAL_RUNTIME_STOP_FAILED');
      throw error;
    }
    // Something else may have been started meanwhile.
    if (this.#state.phase === 'stopping') {
      this.#transition('stopped', { ...noServer, error: undefined });
    }
    return this.#state;
  }

  /** Cancels the running operation. What was downloaded so far is kept for the next one. */
  async cancel(): Promise<LocalInferenceWorkflowState> {
    if (!BUSY_PHASES.has(this.#state.phase)) return this.#state;
    this.#abortOperation();
    this.#transition('cancelled', { ...noServer, progress: undefined, error: undefined });
    const { artifacts, runtime } = this.#deps;
    const cleanup = Promise.all([artifacts.cancel(), runtime.stop()]);
    this.#cleanup = Promise.allSettled([this.#cleanup, cleanup]);
    await cleanup;
    return this.#state;
  }

  /** Removes the installed files and forgets the user's choice. */
  async uninstall(): Promise<LocalInferenceWorkflowState> {
    const { artifacts, runtime, installDirectory, stateStore } = this.#deps;
    const wasBusy = BUSY_PHASES.has(this.#state.phase);
    this.#abortOperation();
    // Nothing may install or start the files while they are being removed.
    const removal = new AbortController();
    this.#operation = removal;
    try {
      await artifacts.cancel();
      await runtime.stop().catch(() => {});
      await artifacts.remove(installDirectory);
    } catch (error) {
      // Neither the server nor the aborted operation runs any more.
      if (wasBusy) this.#transition('cancelled', noServer);
      else if (this.#state.endpoint) this.#transition('stopped', noServer);
      throw error;
    } finally {
      if (this.#operation === removal) this.#operation = undefined;
    }
    this.#state = { phase: 'idle', selected: false, updatedAt: this.#now() };
    this.#isSelectionSaved = false;
    this.#verified = undefined;
    this.#saves = this.#saves.then(() => stateStore.clear());
    this.#emitState();
    await this.#saves;
    return this.#state;
  }

  handleRuntimeStatus(status: RuntimeStatus): void {
    if (status.phase !== 'failed') return;
    if (this.#attempt) {
      this.#attempt.report(status);
      return;
    }
    const { phase, error: earlier } = this.#state;
    const error = toRuntimeError(status);
    const isMemoryFailure = status.errorCode === 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT';
    const isLateReason =
      phase === 'failed' && earlier?.code === 'LOCAL_RUNTIME_EXITED' && isMemoryFailure;
    if (phase === 'ready') {
      this.#fail(error, 'LOCAL_RUNTIME_EXITED', noServer);
    } else if (isLateReason) {
      this.#fail(error, 'LOCAL_RUNTIME_EXITED', noServer, earlier.phase);
    }
  }

  publishProgress(progress: ArtifactProgressEvent): void {
    const at = this.#now();
    this.#state = { ...this.#state, progress, updatedAt: at };
    this.#events.emit({ type: 'progress', at, phase: this.#state.phase, progress });
    this.#events.emit({ type: 'state_changed', at, state: this.#state });
  }

  /** Ends the subscriptions, once the user's choice is stored. The owner stops or cancels the workflow first. */
  async dispose(): Promise<void> {
    disposeAll(this.#subscriptions);
    await this.#saves;
  }

  /** Runs one operation at a time. An aborted one leaves the state to whoever aborted it. */
  async #operate(
    defaultCode: string,
    work: (signal: AbortSignal) => Promise<void>,
  ): Promise<LocalInferenceWorkflowState> {
    if (this.#operation) {
      const message = 'Local inference operation is already running';
      throw new CodedError('LOCAL_RUNTIME_BUSY', { message });
    }
    const operation = new AbortController();
    this.#operation = operation;
    const cleanup = this.#cleanup;
    const run = async (): Promise<void> => {
      await cleanup;
      operation.signal.throwIfAborted();
      await work(operation.signal);
    };
    this.#running = run();
    try {
      await this.#running;
    } catch (error) {
      if (operation.signal.aborted) return this.#state;
      const isStarting = ['starting_runtime', 'checking_health'].includes(this.#state.phase);
      this.#fail(error, isStarting ? 'LOCAL_RUNTIME_START_FAILED' : defaultCode, noServer);
      throw error;
    } finally {
      if (this.#operation === operation) this.#operation = undefined;
    }
    return this.#state;
  }

  #abortOperation(): void {
    if (this.#operation) this.#cleanup = Promise.allSettled([this.#cleanup, this.#running]);
    this.#operation?.abort();
    this.#operation = undefined;
    this.#attempt = undefined;
  }

  /** Forgets a newer version that was found but not installed. */
  #keepInstalledVersion(): void {
    this.#manifest = this.#replaced ?? this.#manifest;
    this.#replaced = undefined;
  }

  async #restore(signal: AbortSignal): Promise<InstalledArtifacts | undefined> {
    const { artifacts, installDirectory } = this.#deps;
    const verified = this.#verified;
    this.#verified = undefined;
    if (verified?.manifest.version === this.#manifest.version) return verified;
    return artifacts.restore(this.#manifest, installDirectory, signal);
  }

  async #startAndVerify(
    artifacts: InstalledArtifacts,
    operation: AbortSignal,
    check: CurrentCheck = () => {},
  ): Promise<void> {
    const { runtime, checkHealth } = this.#deps;
    const { device } = this.#state;
    const attempt = new StartAttempt();
    this.#attempt = attempt;
    const signal = AbortSignal.any([operation, attempt.signal]);
    try {
      check();
      this.#transition('starting_runtime', { ...noServer, error: undefined });
      const { manifest } = artifacts;
      const endpoint = await untilAborted(
        runtime.start({ manifest, artifacts, device, signal }),
        signal,
      );
      signal.throwIfAborted();
      check();
      this.#transition('checking_health', { endpoint });
      const health = await untilAborted(checkHealth(endpoint, signal), signal);
      signal.throwIfAborted();
      check();
      this.#transition('ready', { endpoint, health });
    } catch (error) {
      if (operation.aborted) throw error;
      const reason = await attempt.findReason(error, operation);
      operation.throwIfAborted();
      await runtime.stop().catch(() => {});
      // The next preparation replaces the damaged files.
      if (errorCode(reason) === 'LOCAL_ARTIFACT_REFUSED') this.#change({ artifacts: undefined });
      throw reason;
    } finally {
      if (this.#attempt === attempt) this.#attempt = undefined;
    }
  }

  #fail(
    error: unknown,
    defaultCode: string,
    changes: Changes = {},
    phase = this.#state.phase,
  ): void {
    const own = errorCode(error) ?? '';
    const isDiskFull = own === 'ENOSPC' || own === 'EDQUOT';
    const code = isDiskFull ? 'DISK_FULL' : localCode.test(own) ? own : defaultCode;
    this.#transition('failed', {
      ...changes,
      error: { code, phase, message: errorMessage(error) },
    });
  }

  #transition(phase: LocalInferencePhase, changes: Changes = {}): void {
    this.#state = { ...this.#state, phase };
    this.#change(changes);
  }

  #change(changes: Changes): void {
    this.#state = { ...this.#state, ...changes, updatedAt: this.#now() };
    this.#saveSelection();
    this.#emitState();
  }

  #emitState(): void {
    const state = this.#state;
    this.#events.emit({ type: 'state_changed', at: state.updatedAt, state });
  }

  /** The file holds nothing but the choice, so that most changes need no write. */
  #saveSelection(): void {
    if (!this.#state.selected || this.#isSelectionSaved) return;
    this.#isSelectionSaved = true;
    const save = () => this.#deps.stateStore.save({ selected: true });
    this.#saves = this.#saves.then(save).catch(() => {
      this.#isSelectionSaved = false;
    });
  }
}

/** Takes the reason why the server ended while it was being started. */
class StartAttempt {
  readonly #failure = new AbortController();
  #isReasonPending = false;

  get signal(): AbortSignal {
    return this.#failure.signal;
  }

  report(status: RuntimeStatus): void {
    this.#isReasonPending = status.diagnosticsPending === true;
    if (!this.#isReasonPending) this.#failure.abort(toRuntimeError(status));
  }

  /** Returns what the server's last output says about the failure, if it ended by itself, else the error. */
  async findReason(error: unknown, signal: AbortSignal): Promise<unknown> {
    if (this.#isReasonPending) {
      const either = AbortSignal.any([signal, this.signal]);
      await delay(diagnosticsWaitMs, either).catch(() => {});
    }
    return this.signal.aborted ? this.signal.reason : error;
  }
}

function toRuntimeError({ error, errorCode: code }: RuntimeStatus): Error {
  const message = error ?? 'Local runtime exited unexpectedly';
  return Object.assign(new Error(message), { code });
}
