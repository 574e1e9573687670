import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { CreateSession, PromptReceipt } from '#shared/cloud-sessions/protocol.ts';
import type { CloudCreateResult, CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudWindowDraft } from '#shared/cloud-tasks/window-draft.ts';
import type { CloudProviderErrorCode } from './provider-error.ts';

/** After these, the message may have arrived or may still be accepted. */
const undecided: readonly CloudProviderErrorCode[] = [
  'AUTH_REQUIRED',
  'IDENTITY_NOT_READY',
  'NETWORK_UNAVAILABLE',
  'PROXY_UNAVAILABLE',
  'RATE_LIMITED',
  'STALE_CONTEXT',
  'ABORTED',
];

/** The delivery of one message, which starts or continues a task. */
export interface CloudAttempt {
  /** Also the `Idempotency-Key` of the request. */
  attemptId: string;
  operation: CloudDelivery['operation'];
  /** The task that is continued. Absent for a new task until the service has created it. */
  taskId?: string;
  registeredAt: number;
  draftRevision: number;
  request: CreateSession;
  /** What the window can restore if the message has failed. */
  draft?: CloudWindowDraft;
  projectAssignment?: string;
  /** The window that sent the message. Absent if it is gone; then every window can recover the draft. */
  owner?: string;
  sequence: number;
  state: CloudDelivery['state'];
  errorCode?: string;
  /** The user has stopped the task before the message was sent. It waits for `resume`. */
  isHeld?: boolean;
  /** The service has the message. */
  sent: boolean;
  /** The service has refused the message. */
  rejected: boolean;
  started: boolean;
  ended: boolean;
  turnId?: string;
  requestId?: string;
  resourceState?: CloudCreateResult['resourceState'];
}

/** A message that the service does not have yet. */
export interface WaitingMessage {
  attemptId: string;
  text: string;
  fileCount: number;
  registeredAt: number;
  /** The message waits for `resume`. */
  isHeld: boolean;
  /** False while nobody can tell whether the message has arrived. */
  canWithdraw: boolean;
}

/** Tells whether a message is still here for certain. */
export function hasNotLeft({ state, errorCode }: CloudAttempt): boolean {
  return state === 'unknown' && errorCode === 'TASK_BUSY';
}

/** Returns the message as the user sees it while it waits. */
export function toWaitingMessage(attempt: CloudAttempt): WaitingMessage {
  const { attemptId, request, registeredAt, isHeld = false, draft } = attempt;
  const [first] = request.prompt;
  return {
    attemptId,
    text: draft?.text ?? (first?.type === 'text' ? first.text : ''),
    fileCount: request.prompt.filter(({ type }) => type === 'resource_link').length,
    registeredAt,
    isHeld,
    canWithdraw: hasNotLeft(attempt),
  };
}

/** Returns what windows learn of the delivery. */
export function toDelivery({
  attemptId,
  operation,
  state,
  errorCode,
  taskId,
  turnId,
}: CloudAttempt): CloudDelivery {
  return {
    attemptId,
    operation,
    state,
    ...(errorCode !== undefined && { errorCode }),
    ...(taskId !== undefined && { taskId }),
    ...(turnId !== undefined && { turnId }),
  };
}

/** Returns undefined as long as nothing is known about the new task. */
export function toCreateResult(
  scope: CloudScope,
  attempt: CloudAttempt,
): CloudCreateResult | undefined {
  const { attemptId, operation, resourceState, state, taskId, projectAssignment } = attempt;
  if (operation !== 'create' || !resourceState || state === 'sending') return undefined;
  return {
    scope,
    attemptId,
    resourceState,
    ...(resourceState === 'created' && { taskId }),
    ...(resourceState === 'created' && projectAssignment !== undefined && { projectAssignment }),
    delivery: toDelivery(attempt),
  };
}

/** Returns what follows for an attempt from the service's receipt. */
export function accepted(
  { operation }: CloudAttempt,
  { session_id: taskId, turn_id: turnId }: PromptReceipt,
): Partial<CloudAttempt> {
  return {
    state: 'accepted',
    errorCode: undefined,
    isHeld: false,
    sent: true,
    taskId,
    turnId,
    ...(operation === 'create' && { resourceState: 'created' }),
  };
}

/** Returns what follows for an attempt from a failed request. */
export function failed(
  { operation }: CloudAttempt,
  errorCode: CloudProviderErrorCode,
  error: unknown,
): Partial<CloudAttempt> {
  if (errorCode === 'TASK_BUSY' || undecided.includes(errorCode)) return undecidedPatch(errorCode);
  const refused = { state: 'failed', rejected: true } as const;
  if (operation === 'continue') return { ...refused, errorCode };
  const taskId = readTaskOfRefusedPrompt(error);
  return taskId === undefined
    ? { ...refused, errorCode, resourceState: 'rejected' }
    : { ...refused, errorCode: undefined, resourceState: 'created', taskId };
}

export function undecidedPatch(errorCode: CloudProviderErrorCode): Partial<CloudAttempt> {
  return {
    state: 'unknown',
    errorCode,
    resourceState: 'unknown',
    // One that may have arrived cannot be kept back.
    ...(errorCode !== 'TASK_BUSY' && { isHeld: false }),
  };
}

const refusedPromptSchema = z.object({ detail: z.object({ session_id: z.string().min(1) }) });

/** Returns the new task whose first message was refused. */
function readTaskOfRefusedPrompt(error: unknown): string | undefined {
  if (!(error instanceof ApiHttpError) || error.status !== 409) return undefined;
  return refusedPromptSchema.safeParse(error.payload).data?.detail.session_id;
}
