import type {
  LocalInferencePhase,
  LocalInferenceSetupState,
  SetupStep,
  SetupStepStatus,
} from '#shared/local-inference/setup-state.ts';
import { modelArtifactFiles, runtimeArtifactFiles } from '../artifacts/model-manifest.ts';
import type { ArtifactManifest } from '../artifacts/types.ts';
import type { LocalInferenceWorkflowState } from '../workflow/types.ts';

const artifactPhases: readonly LocalInferencePhase[] = [
  'restoring_artifacts',
  'preparing_artifacts',
  'installing_runtime',
];

/** The downloads take the progress from 5 to 80 percent. */
const downloadStart = 5;
const downloadShare = 75;
const progressAt: Partial<Record<LocalInferencePhase, number>> = {
  restoring_artifacts: 4,
  installing_runtime: 84,
  starting_runtime: 88,
  checking_health: 94,
  ready: 100,
};

/** Converts the workflow's state to what the set-up dialog shows. */
export function projectSetupState(
  state: LocalInferenceWorkflowState,
  { modelName, progress }: { modelName: string; progress: number },
): LocalInferenceSetupState {
  const { phase, artifactDisposition, manifest, error } = state;
  return {
    phase,
    ...(artifactDisposition && { artifactDisposition }),
    modelName,
    ...(manifest && { downloadBytes: sizeOf(manifest).total }),
    steps: {
      device: deviceStep(state),
      environment: environmentStep(state),
      artifacts: { status: artifactTaskStatus(state) },
      service: { status: serviceTaskStatus(state) },
    },
    progress,
    ...(error && { error }),
  };
}

export function artifactTaskStatus(state: LocalInferenceWorkflowState): SetupStepStatus {
  const { phase, error, artifacts } = state;
  if (phase === 'paused') return 'paused';
  if (phase === 'restoring_artifacts' || phase === 'preparing_artifacts') return 'running';
  if (phase === 'failed' && error && artifactPhases.includes(error.phase)) return 'failed';
  return artifacts ? 'passed' : 'pending';
}

export function serviceTaskStatus(state: LocalInferenceWorkflowState): SetupStepStatus {
  const { phase, error, health } = state;
  if (phase === 'starting_runtime' || phase === 'checking_health') return 'running';
  if (phase === 'ready') return 'passed';
  if (phase !== 'failed') return 'pending';
  if (error?.phase === 'starting_runtime') return 'failed';
  if (error?.phase !== 'checking_health') return 'pending';
  return health?.service.status === 'passed' ? 'passed' : 'failed';
}

/** Returns the progress of the whole set-up in percent. It never falls. */
export function overallProgress(state: LocalInferenceWorkflowState, previous: number): number {
  const { phase } = state;
  const isDownloading = phase === 'preparing_artifacts' || phase === 'paused';
  const reached = isDownloading ? downloadProgress(state) : (progressAt[phase] ?? 0);
  return Math.max(previous, reached);
}

function downloadProgress({ progress, manifest }: LocalInferenceWorkflowState): number {
  if (!progress || !manifest) return downloadStart;
  const { runtime, model, total } = sizeOf(manifest);
  const isRuntime = progress.kind === 'runtime';
  const received = isRuntime
    ? Math.min(progress.receivedBytes, runtime)
    : runtime + Math.min(progress.receivedBytes, model);
  return downloadStart + Math.round((downloadShare * received) / total);
}

function sizeOf(manifest: ArtifactManifest): { runtime: number; model: number; total: number } {
  const [runtime = 0, model = 0] = [runtimeArtifactFiles, modelArtifactFiles].map((listFiles) =>
    listFiles(manifest).reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
  );
  return { runtime, model, total: runtime + model };
}

function deviceStep({ phase, eligibility, error }: LocalInferenceWorkflowState): SetupStep {
  if (phase === 'inspecting_device') return { status: 'running' };
  if (phase === 'failed' && error?.phase === 'inspecting_device') return { status: 'failed' };
  if (!eligibility) return { status: 'pending' };
  return eligibility.eligible
    ? { status: 'passed' }
    : { status: 'failed', detail: eligibility.reason };
}

function environmentStep({ phase, preflight, artifacts }: LocalInferenceWorkflowState): SetupStep {
  if (phase === 'checking_environment') return { status: 'running' };
  const failed = preflight?.checks.filter(({ status }) => status === 'failed') ?? [];
  const decisive = failed.find(({ required }) => required) ?? failed[0];
  if (decisive) {
    return { status: decisive.required ? 'failed' : 'warning', detail: decisive.code };
  }
  // An installation shows that its requirements were met.
  return { status: preflight || artifacts ? 'passed' : 'pending' };
}
