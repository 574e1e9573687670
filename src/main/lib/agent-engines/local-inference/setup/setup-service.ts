import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type {
  LocalInferencePhase,
  LocalInferenceSetupState,
} from '#shared/local-inference/setup-state.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeviceSnapshot } from '../artifacts/types.ts';
import type { PreflightCheck } from '../server/types.ts';
import { BUSY_PHASES, type LocalInferenceWorkflow } from '../workflow/workflow.ts';
import type {
  CurrentCheck,
  EligibilityResult,
  LocalInferenceWorkflowState,
} from '../workflow/types.ts';
import { overallProgress, projectSetupState } from './setup-progress.ts';

export type SetupWorkflow = Pick<
  LocalInferenceWorkflow,
  | 'cancel'
  | 'checkEnvironment'
  | 'dispose'
  | 'getState'
  | 'inspectDevice'
  | 'onEvent'
  | 'prepare'
  | 'start'
  | 'stop'
> &
  Partial<Pick<LocalInferenceWorkflow, 'checkForUpdates' | 'restoreInstalledAndStart'>>;

interface Deps<Workflow extends SetupWorkflow> {
  deviceProbe: { inspect(): Promise<DeviceSnapshot> };
  createWorkflow: (device: DeviceSnapshot) => Promise<Workflow>;
  getModelName: () => string;
  log: CategoryLogger;
}

/** What is known about the device before anything is downloaded. */
export interface LocalInferenceInspection {
  modelName: string;
  device: DeviceSnapshot;
  eligibility?: EligibilityResult;
  checks: readonly PreflightCheck[];
}

type Answer<Data> =
  | { ok: true; data: Data }
  | { ok: false; code: 'standalone_unavailable' | 'workflow_failed'; message?: string };

const inspectablePhases: readonly LocalInferencePhase[] = [
  'idle',
  'ineligible',
  'failed',
  'cancelled',
  'stopped',
  'awaiting_confirmation',
];
/** After a failure in one of these, the installed files are still good. */
const serverPhases: readonly LocalInferencePhase[] = [
  'starting_runtime',
  'checking_health',
  'ready',
];

const unavailable = { ok: false, code: 'standalone_unavailable' } as const;

/** Drives the workflow for the set-up dialog, and starts the installed model for conversations. */
export class LocalInferenceStandaloneUiService<Workflow extends SetupWorkflow = SetupWorkflow> {
  readonly #deps: Deps<Workflow>;
  #isDisposed = false;
  #workflow: Workflow | undefined;
  #detach: Dispose = () => {};
  #states = new Emitter<LocalInferenceSetupState>();
  #inspection: LocalInferenceInspection | undefined;
  #inspectInFlight: Promise<Answer<LocalInferenceInspection>> | undefined;
  #activeRun: Promise<Answer<LocalInferenceSetupState>> | undefined;
  #progress = 0;

  constructor(deps: Deps<Workflow>) {
    this.#deps = deps;
  }

  getWorkflow(): Workflow | undefined {
    return this.#workflow;
  }

  /** Returns null until the first inspection. */
  getState(): LocalInferenceSetupState | null {
    return this.#workflow ? this.#project(this.#workflow.getState()) : null;
  }

  onState(listener: (state: LocalInferenceSetupState) => void): Dispose {
    return this.#states.on(listener);
  }

  /** Finds out whether the device can run the model. A result without failed checks is kept. */
  inspect(): Promise<Answer<LocalInferenceInspection>> {
    if (this.#isDisposed) return Promise.resolve(unavailable);
    if (this.#inspectInFlight) return this.#inspectInFlight;
    const known = this.#inspection;
    if (known && !(hasFailedCheck(known) && this.#canInspectAgain())) {
      return Promise.resolve({ ok: true, data: known });
    }
    const inspecting = this.#inspectAfterRun().finally(() => {
      this.#inspectInFlight = undefined;
    });
    this.#inspectInFlight = inspecting;
    return inspecting;
  }

  /** Looks for a newer runtime. Returns null if there is no workflow. */
  async checkForUpdates(): Promise<LocalInferenceSetupState | null> {
    const workflow = this.#workflow;
    if (this.#isDisposed || !workflow) return null;
    await workflow.checkForUpdates?.();
    if (this.#isDisposed) return null;
    if (workflow.getState().phase === 'idle' && !this.#activeRun) {
      const { eligibility } = await workflow.inspectDevice();
      if (this.#isDisposed) return null;
      if (eligibility?.eligible) await workflow.checkEnvironment();
      if (this.#isDisposed) return null;
    }
    const state = workflow.getState();
    this.#inspection = this.#toInspection(state) ?? this.#inspection;
    return this.#emit(state);
  }

  /** Starts the installed model for a caller, without downloading anything. Throws as soon as `check` does. */
  async restoreInstalledRuntime(check: CurrentCheck): Promise<Answer<LocalInferenceSetupState>> {
    if (this.#isDisposed) return unavailable;
    const guard = (): void => {
      if (this.#isDisposed) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
      check();
    };
    return this.#run(async () => {
      guard();
      await this.#inspectInFlight;
      guard();
      const workflow = this.#workflow ?? (await this.#createWorkflow(guard));
      guard();
      if (!workflow.restoreInstalledAndStart) {
        throw new CodedError('LOCAL_RUNTIME_RESTORE_UNSUPPORTED');
      }
      return { ok: true, data: this.#project(await workflow.restoreInstalledAndStart(guard)) };
    });
  }

  /** Goes on with the set-up. A failure of the workflow is in the returned state. */
  async runWorkflow(): Promise<Answer<LocalInferenceSetupState>> {
    if (this.#isDisposed) return unavailable;
    return this.#run(async () => {
      await this.#inspectInFlight;
      if (!this.#workflow && !this.#isDisposed) {
        const inspected = await this.#inspect();
        if (!inspected.ok) return inspected;
      }
      if (this.#isDisposed) return unavailable;
      const workflow = this.#workflow;
      if (!workflow) return { ok: false, code: 'workflow_failed' };
      try {
        await continueWorkflow(workflow);
      } catch (error) {
        this.#deps.log.warn('Failed to set up the local model', { error: errorMessage(error) });
      }
      return { ok: true, data: this.#project(workflow.getState()) };
    });
  }

  /** Stops the model for good, also one that is just being set up. */
  async disposeOwner(): Promise<void> {
    this.#isDisposed = true;
    const inFlight = Promise.allSettled(
      [this.#inspectInFlight, this.#activeRun].filter((work) => work !== undefined),
    );
    const workflow = this.#workflow;
    this.#workflow = undefined;
    this.#detach();
    this.#states = new Emitter();
    if (workflow) await this.shutdownWorkflow(workflow);
    await inFlight;
    this.#inspection = undefined;
  }

  /** Cancels or stops the workflow. Never rejects. */
  async shutdownWorkflow(workflow: Workflow): Promise<void> {
    const isActive = BUSY_PHASES.has(workflow.getState().phase);
    try {
      await (isActive ? workflow.cancel() : workflow.stop());
    } catch (error) {
      this.#deps.log.warn('Failed to shut down the local model', { error: errorMessage(error) });
      await workflow.stop().catch(() => {});
    }
    await workflow.dispose();
  }

  #canInspectAgain(): boolean {
    if (this.#activeRun) return false;
    const state = this.#workflow?.getState();
    return !state || (inspectablePhases.includes(state.phase) && !state.preflight?.passed);
  }

  /** The workflow does one thing at a time, and the run may inspect the device itself. */
  async #inspectAfterRun(): Promise<Answer<LocalInferenceInspection>> {
    if (this.#activeRun) {
      await this.#activeRun.catch(() => {});
      if (this.#inspection) return { ok: true, data: this.#inspection };
    }
    return this.#inspect();
  }

  async #inspect(): Promise<Answer<LocalInferenceInspection>> {
    try {
      const isNew = this.#workflow === undefined;
      const workflow = this.#workflow ?? (await this.#createWorkflow());
      let state = workflow.getState();
      if (inspectablePhases.includes(state.phase)) {
        // A workflow that has just found its installed files has inspected the device for that.
        if (!isNew || !state.device) state = await workflow.inspectDevice();
        if (state.eligibility?.eligible && !state.artifacts) {
          state = await workflow.checkEnvironment();
        }
      }
      if (this.#isDisposed) return unavailable;
      const inspection = this.#toInspection(state);
      if (!inspection) return { ok: false, code: 'workflow_failed' };
      this.#inspection = inspection;
      return { ok: true, data: inspection };
    } catch (error) {
      if (this.#isDisposed) return unavailable;
      const message = errorMessage(error);
      this.#deps.log.warn('Failed to inspect the device for the local model', { error: message });
      return { ok: false, code: 'workflow_failed', message };
    }
  }

  async #createWorkflow(guard: CurrentCheck = () => {}): Promise<Workflow> {
    const { deviceProbe, createWorkflow } = this.#deps;
    const device = await deviceProbe.inspect();
    guard();
    const workflow = await createWorkflow(device);
    if (this.#isDisposed) {
      await this.shutdownWorkflow(workflow);
      throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
    }
    this.#workflow = workflow;
    this.#detach = workflow.onEvent((event) => {
      if (event.type === 'state_changed') this.#emit(event.state);
    });
    return workflow;
  }

  #run(
    work: () => Promise<Answer<LocalInferenceSetupState>>,
  ): Promise<Answer<LocalInferenceSetupState>> {
    if (this.#activeRun) return this.#activeRun;
    if (this.#progress === 100) this.#progress = 0;
    const running = work().finally(() => {
      this.#activeRun = undefined;
    });
    this.#activeRun = running;
    return running;
  }

  #emit(state: LocalInferenceWorkflowState): LocalInferenceSetupState {
    const projected = this.#project(state);
    this.#states.emit(projected);
    return projected;
  }

  #project(state: LocalInferenceWorkflowState): LocalInferenceSetupState {
    this.#progress = overallProgress(state, this.#progress);
    const modelName = this.#deps.getModelName();
    return projectSetupState(state, { modelName, progress: this.#progress });
  }

  #toInspection({
    device,
    eligibility,
    preflight,
  }: LocalInferenceWorkflowState): LocalInferenceInspection | undefined {
    if (!device) return undefined;
    const checks = preflight?.checks ?? [];
    return { modelName: this.#deps.getModelName(), device, eligibility, checks };
  }
}

async function continueWorkflow(workflow: SetupWorkflow): Promise<void> {
  const { phase, artifacts, error } = workflow.getState();
  // The dialog says why the device cannot run the model. A running server may be answering a conversation.
  if (phase === 'ineligible' || phase === 'ready') return;
  const canRestart = phase === 'failed' && artifacts && error && serverPhases.includes(error.phase);
  await (canRestart ? workflow.start() : workflow.prepare());
}

function hasFailedCheck({ eligibility, checks }: LocalInferenceInspection): boolean {
  return eligibility?.eligible === false || checks.some(({ status }) => status === 'failed');
}
