/** The states of a feedback on its way to the service. */
export const feedbackDeliveryStates = [
  'queued',
  'sending',
  'confirming',
  'completed',
  'waiting-network',
  'needs-attention',
  'expired',
] as const;
export type FeedbackDeliveryState = (typeof feedbackDeliveryStates)[number];

const activeStates: ReadonlySet<FeedbackDeliveryState> = new Set([
  'queued',
  'sending',
  'confirming',
]);

/** Returns whether the delivery is running, so that a page that waits for the feedback keeps waiting. */
export function isDeliveryActive(state: FeedbackDeliveryState): boolean {
  return activeStates.has(state);
}

const stages = {
  prepare_account: 'account',
  prepare_context: 'context',
  prepare_metadata: 'context',
  prepare_workspace: 'workspace',
  prepare_screenshots: 'screenshots',
  prepare_diagnostics: 'materials',
  save_local: 'save',
  save_progress: 'save',
  submit_rpc: 'communication',
  upload_images: 'upload',
  upload_jupa: 'upload',
  upload_legacy: 'upload',
  initiate: 'send',
  finalize: 'confirm',
  status: 'confirm',
  expire_local: 'expiry',
  expire_server: 'expiry',
  recovery: 'recovery',
} as const;

/** The steps of a feedback that have their own name on the screen. */
export type FeedbackPhase = keyof typeof stages;
export type FeedbackStage = (typeof stages)[FeedbackPhase] | 'other';

/** Returns the stage under which the feedback dialog shows a phase. */
export function feedbackStageOfStep(phase: string): FeedbackStage {
  return Object.hasOwn(stages, phase) ? stages[phase as FeedbackPhase] : 'other';
}

/** A failure of a feedback, as a page shows it. */
export interface FeedbackFailureNotice {
  diagnosticId: string;
  /** Set once the feedback was submitted. */
  requestId?: string;
  /** The number of the notice. A later failure of the same feedback has a higher one. */
  sequence: number;
  eventSequence: number;
  kind: string;
  category?: string;
  phase: string;
  occurredAt: string;
  message: string;
  code?: string;
  status?: number;
  savedLocally: boolean;
  retryable: boolean;
}

/** Ties what a page knows about feedback to one account and one feedback service. */
export interface FeedbackRendererContext {
  accountKey: string;
  contextKey: string;
}

/** A delivery whose end the user should hear of once. */
export interface FeedbackDeliveryNotice {
  requestId: string;
  state: FeedbackDeliveryState;
}

/** A file that a diagnostic package would contain. */
export interface FeedbackReportedFile {
  /** The file's name in the package. */
  zipPath: string;
  sourcePath: string;
  directory: string;
}
