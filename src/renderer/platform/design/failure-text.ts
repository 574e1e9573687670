import { type ErrorCode, errorMessage } from '#shared/errors.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { t } from '../locale/t.ts';
import { readFailureCode, readRpcErrorDetails } from '../rpc/error-classifiers.ts';

/** Maps error codes to texts that fit one screen. */
export type FailureTexts = Partial<Record<ErrorCode, LabelKey>>;

const commonTexts: FailureTexts = {
  API_UNREACHABLE: 'failure.unreachable',
  IDENTITY_REQUIRED: 'failure.signedOut',
  IDENTITY_SCOPE_STALE: 'failure.identityChanged',
  IDENTITY_AUTHORIZATION_PAUSED: 'failure.signInRecovering',
  DATABASE_DAMAGED: 'failure.dataDamaged',
  DISK_FULL: 'failure.diskFull',
  PACKAGE_NAME_MISLEADING: 'failure.misleadingName',
  model_route_missing: 'failure.modelMissing',
  model_route_harness_incompatible: 'failure.modelOfOtherEngine',
  LOCAL_MODEL_SESSION_MODEL_LOCKED: 'failure.modelLocked',
  MODEL_GATEWAY_ADDRESS_INVALID: 'failure.modelAddressInvalid',
  WORKSPACE_UNAVAILABLE: 'failure.folderUnavailable',
  TASK_FOLDER_UNAVAILABLE: 'failure.taskFolderUnavailable',
  CHAT_IN_TRASH: 'failure.taskInTrash',
  SELECTIVE_MIGRATION_IN_PROGRESS: 'failure.dataMoving',
  FORK_POINT_UNAVAILABLE: 'failure.noForkPoint',
  CLIENT_APPROVAL_REFUSED: 'failure.notApproved',
  CLIENT_APPROVAL_UNREACHABLE: 'failure.approvalUnreachable',
  SENSITIVE_SUBMISSION_DENIED: 'securityCenter.check.denied',
  SENSITIVE_SUBMISSION_CANCELLED: 'securityCenter.check.cancelled',
  SENSITIVE_STORAGE_UNAVAILABLE: 'securityCenter.check.storageUnavailable',
  RPC_CHANNEL_CLOSED: 'failure.disconnected',
  REMOTE_CONTROL_UNAVAILABLE: 'channels.remoteControlUnavailable',
  IM_CHAT_OPERATION_BLOCKED: 'channels.chatBlocked',
};

/** The message of Node's `fetch` when it gets no answer. */
const noAnswer = 'fetch failed';

/** Returns a text that says what went wrong and what to do next. `fallback` is for a failure without a text. */
export function failureText(
  error: unknown,
  texts: FailureTexts = {},
  fallback: LabelKey = errorMessage(error) === noAnswer ? 'failure.unreachable' : 'failure.unknown',
): string {
  // The specific code may have no text, although the general one has.
  const codes = [readFailureCode(error), errorMessage(error)] as ErrorCode[];
  if (codes.includes('FOLDER_FORBIDDEN')) {
    return t('failure.folderForbidden', { folder: String(readRpcErrorDetails(error)?.folder) });
  }
  const known = lookupTable({ ...commonTexts, ...texts });
  const [text = fallback] = codes.flatMap((code) => known[code] ?? []);
  return t(text);
}
