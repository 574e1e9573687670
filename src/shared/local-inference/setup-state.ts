export const LOCAL_INFERENCE_PHASES = [
  'idle',
  'inspecting_device',
  'ineligible',
  'awaiting_confirmation',
  'checking_environment',
  'restoring_artifacts',
  'preparing_artifacts',
  'paused',
  'installing_runtime',
  'starting_runtime',
  'checking_health',
  'ready',
  'stopping',
  'stopped',
  'cancelled',
  'failed',
] as const;

export type LocalInferencePhase = (typeof LOCAL_INFERENCE_PHASES)[number];

/** Says whether the installed files were found on the disk or were downloaded by this run. */
export type ArtifactDisposition = 'restored' | 'prepared';

export interface LocalInferenceFailure {
  code: string;
  /** The phase in which the operation failed. */
  phase: LocalInferencePhase;
  message: string;
}

export type SetupStepStatus = 'pending' | 'running' | 'paused' | 'passed' | 'warning' | 'failed';

export interface SetupStep {
  status: SetupStepStatus;
  detail?: string;
}

/** The set-up of the model on this device, as its dialog shows it. */
export interface LocalInferenceSetupState {
  phase: LocalInferencePhase;
  artifactDisposition?: ArtifactDisposition;
  modelName: string;
  /** How much has to be downloaded, if that is known. */
  downloadBytes?: number;
  steps: { device: SetupStep; environment: SetupStep; artifacts: SetupStep; service: SetupStep };
  /** From 0 to 100. */
  progress: number;
  error?: LocalInferenceFailure;
}

export type SetupStepName = keyof LocalInferenceSetupState['steps'];

export interface LocalInferenceSetup {
  /** Where the model comes from, once the user has named it. */
  source: { address: string; modelName: string } | null;
  isInstalled: boolean;
  /** Whether there is something to remove, such as a part of the model. */
  hasFiles: boolean;
  /** Whether newer versions of the server are published for this product. */
  hasUpdates: boolean;
  /** Is null until the device was inspected for the first time. */
  state: LocalInferenceSetupState | null;
}

export const setupControlActions = [
  'inspect',
  'pause',
  'resume',
  'stop',
  'uninstall',
  'check_updates',
] as const;
export type SetupControlAction = (typeof setupControlActions)[number];
