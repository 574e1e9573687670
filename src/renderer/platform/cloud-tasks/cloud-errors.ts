import {
  CLOUD_ATTACHMENT_COUNT_LIMIT,
  type CloudAttachmentSelectionReason,
  cloudAttachmentSelectionReasonSchema,
} from '#shared/cloud-tasks/attachments.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { toast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { readRpcErrorDetails } from '../rpc/error-classifiers.ts';

const conversationTexts = new Map<unknown, LabelKey>([
  ['PROXY_UNAVAILABLE', 'cloudConversation.proxyUnavailable'],
  ['NETWORK_UNAVAILABLE', 'cloudConversation.taskConnectionUnavailable'],
  ['CONNECTION_TIMEOUT', 'cloudConversation.taskConnectionUnavailable'],
  ['AUTH_REQUIRED', 'cloudConversation.taskIdentityUnavailable'],
  ['IDENTITY_NOT_READY', 'cloudConversation.taskIdentityUnavailable'],
  ['FORBIDDEN', 'cloudConversation.forbidden'],
  ['NOT_FOUND', 'cloudConversation.notFound'],
]);

/** What keeps a single message or file from being sent or fetched, although the task can be read. */
const actionTexts = new Map<unknown, LabelKey>([
  ['TASK_BUSY', 'cloudConversation.busy'],
  ['CAPABILITY_UNAVAILABLE', 'cloudConversation.noModel'],
  ['STORAGE_FULL', 'cloudConversation.storageFull'],
  ['ANNOTATION_BUDGET_EXCEEDED', 'cloudConversation.tooManyAnnotations'],
  ['QUOTA_EXCEEDED', 'cloudConversation.storageFull'],
  // Other reasons are known before the upload begins, and come with the error.
  ['INVALID_ATTACHMENT', 'cloudAttachments.fileChanged'],
  ['ARTIFACT_TOO_LARGE', 'cloudAttachments.sizeLimit'],
  ['ARTIFACT_DELETED', 'backgroundTasks.file.gone'],
  ['METADATA_COMPUTER_OFFLINE', 'taskEnvironment.computerOff.change'],
  ['REMOTE_ACCESS_OFF', 'taskEnvironment.computer.closed'],
]);

const attachmentTexts: Record<
  Exclude<CloudAttachmentSelectionReason, 'count-limit'> | 'failed',
  LabelKey
> = {
  'invalid-name': 'cloudAttachments.invalidName',
  'not-regular-file': 'cloudAttachments.notRegularFile',
  symlink: 'cloudAttachments.symlink',
  'empty-file': 'cloudAttachments.emptyFile',
  'size-limit': 'cloudAttachments.sizeLimit',
  'file-changed': 'cloudAttachments.fileChanged',
  'file-unavailable': 'cloudAttachments.fileUnavailable',
  'access-denied': 'cloudAttachments.accessDenied',
  'auth-required': 'cloudAttachments.authRequired',
  failed: 'cloudAttachments.selectionFailed',
};

function readCloudErrorCode(error: unknown): unknown {
  return readRpcErrorDetails(error)?.cloudErrorCode ?? errorMessage(error);
}

/** Returns the text that says why a conversation in the background cannot be shown or continued. */
export function mapCloudConversationError(error: unknown): LabelKey {
  return conversationTexts.get(readCloudErrorCode(error)) ?? 'cloudConversation.unavailable';
}

/** Says why files were not attached. */
export function showAttachmentSelectionError(
  reason: CloudAttachmentSelectionReason | 'failed' | undefined,
): void {
  if (!reason) return;
  const text =
    reason === 'count-limit'
      ? t('cloudAttachments.countLimit', { max: CLOUD_ATTACHMENT_COUNT_LIMIT })
      : t(attachmentTexts[reason]);
  toast.error(text, { id: text });
}

/** Returns the text that says why an action on a task in the background has failed. */
export function mapCloudActionError(error: unknown): LabelKey {
  return actionTexts.get(readCloudErrorCode(error)) ?? mapCloudConversationError(error);
}

/** Says why an action on a task in the background has failed. */
export function showCloudError(error: unknown): void {
  const { cloudAttachmentSelectionReason } = readRpcErrorDetails(error) ?? {};
  const reason = cloudAttachmentSelectionReasonSchema.safeParse(
    cloudAttachmentSelectionReason,
  ).data;
  if (reason) return showAttachmentSelectionError(reason);
  const text = t(mapCloudActionError(error));
  toast.error(text, { id: text });
}
