import { delay } from '#shared/async/abort.ts';
import type { CloudCreateResult, CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import {
  CLOUD_ANNOTATION_COUNT_LIMIT,
  type CloudAttachment,
  type CloudAttachmentContext,
} from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudMessageFields } from '#shared/cloud-tasks/window-draft.ts';
import {
  findMentionTokens,
  labelOfToken,
  mapMentionTokens,
} from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { OutgoingMessage } from '../composer/message-parts.ts';
import { toast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { isConnectionLost } from '../rpc/error-classifiers.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import { showCloudError } from './cloud-errors.ts';

type CloudTasksRpc = RpcApi['cloudTasks'];

interface Place {
  scope: CloudScope;
  context: CloudAttachmentContext;
}

/** The task finds these by their mentions. */
const resourceKinds = ['skill', 'plugin', 'mcp-server'];
const pollMs = 250;
const uploadToast = 'background-task-upload';

interface NewCloudTask {
  scope: CloudScope;
  message: OutgoingMessage;
  modeId?: string;
  /** The user's other computer that runs the task, if it does not run in the background. */
  computerId?: string;
  /** The project to which the task belongs. */
  projectId?: string;
}

/**
 * Starts a task in the background or on another computer and returns its id, or undefined if that has not answered yet.
 * Throws an `AbortError` if it could not be started, after telling the user why.
 */
export async function createCloudTask(
  cloudTasks: CloudTasksRpc,
  { scope, message, modeId, computerId, projectId }: NewCloudTask,
): Promise<string | undefined> {
  const { userMessageId: attemptId } = message;
  const context = { kind: 'create' as const, draftId: attemptId };
  const { taskId } = await deliver(cloudTasks, { scope, context }, message, async (fields) => {
    const place = {
      ...(modeId && { modeId }),
      ...(computerId && { computerId }),
      ...(projectId && { projectId }),
    };
    const draft = { ...fields, draftId: attemptId, draftRevision: 0, ...place };
    const result = await cloudTasks.createTask.mutate({ scope, attemptId, ...draft });
    // The draft goes back into the message box, so it need not be kept for later too.
    if (result.delivery.state === 'failed') {
      await cloudTasks.dismissCreateAttempt.mutate({ scope, attemptId, draftRevision: 0 });
    }
    return result;
  });
  return taskId;
}

/**
 * Sends a message to a task. Returns false if it waits for the end of the running turn or for the service. Throws an
 * `AbortError` if it was refused, after telling the user why.
 */
export async function continueCloudTask(
  cloudTasks: CloudTasksRpc,
  { scope, taskId, message }: { scope: CloudScope; taskId: string; message: OutgoingMessage },
): Promise<boolean> {
  const { userMessageId: attemptId } = message;
  const context = { kind: 'task' as const, taskId };
  const { state } = await deliver(cloudTasks, { scope, context }, message, async (fields) => ({
    delivery: await cloudTasks.continueTask.mutate({ scope, taskId, attemptId, ...fields }),
  }));
  return state === 'accepted';
}

async function deliver(
  cloudTasks: CloudTasksRpc,
  place: Place,
  message: OutgoingMessage,
  send: (
    fields: CloudMessageFields,
  ) => Promise<Partial<CloudCreateResult> & { delivery: CloudDelivery }>,
): Promise<Pick<CloudDelivery, 'state' | 'taskId'>> {
  let attached: CloudAttachment[] = [];
  try {
    const parts = message.userMessageParts;
    const annotations = parts.filter(({ type }) => type === 'data-annotation');
    if (annotations.length > CLOUD_ANNOTATION_COUNT_LIMIT)
      throw new Error('ANNOTATION_BUDGET_EXCEEDED');
    attached = await attachFiles(cloudTasks, place, parts.flatMap(pathOf));
    const text = writeText(parts);
    const { delivery, taskId } = await send({
      text,
      ...(annotations.length > 0 && { userMessageParts: [{ type: 'text', text }, ...annotations] }),
      attachmentIds: attached.map(({ id }) => id),
      connectorIds: [],
      skillIds: [],
      resourceSelections: await selectResources(cloudTasks, place, text),
    });
    const { state, errorCode } = delivery;
    if (state === 'failed') throw new Error(errorCode);
    if (state !== 'accepted' && errorCode !== 'TASK_BUSY')
      toast.info(t('cloudConversation.waiting'));
    return { state, taskId };
  } catch (error) {
    // The message may have arrived, so it must be sent again under the same id.
    if (isConnectionLost(error)) throw error;
    showCloudError(error);
    throw new DOMException('The message was not sent', 'AbortError');
  } finally {
    // The message keeps its files.
    await removeAttachments(cloudTasks, place, attached);
  }
}

/** Uploads the files and shows the progress. The task works with copies. */
async function attachFiles(
  cloudTasks: CloudTasksRpc,
  { scope, context }: Place,
  files: string[],
): Promise<CloudAttachment[]> {
  if (files.length === 0) return [];
  const added = await cloudTasks.addAttachment.mutate({ scope, context, source: { files } });
  const isOwn = ({ id }: CloudAttachment): boolean => added.some((each) => each.id === id);
  try {
    for (;;) {
      const listed = await cloudTasks.listAttachments.query({ scope, context });
      const now = listed.filter(isOwn);
      if (now.length < added.length) throw new Error('STALE_CONTEXT');
      const open = now.find(({ status }) => status !== 'ready');
      if (!open) return added;
      if (open.status !== 'selected') throw new Error(open.errorCode ?? 'NETWORK_UNAVAILABLE');
      const { name, progress } = open;
      const text = t('cloudAttachments.uploading', { name, percent: Math.round(progress) });
      toast.info(text, { id: uploadToast, duration: Infinity });
      await delay(pollMs);
    }
  } catch (error) {
    await removeAttachments(cloudTasks, { scope, context }, added);
    throw error;
  } finally {
    toast.dismiss(uploadToast);
  }
}

/** Returns those mentions of a text that the service has to know before the message is sent. */
async function selectResources(
  { resources }: CloudTasksRpc,
  { scope, context }: Place,
  text: string,
): Promise<CloudMessageFields['resourceSelections']> {
  const mentions = findMentionTokens(text)
    .filter(({ kind }) => resourceKinds.includes(kind))
    .map(({ start, end }) => text.slice(start, end));
  if (mentions.length === 0) return undefined;
  // The task finds them by their names too.
  const { items } = await resources.query({ scope }).catch(() => ({ items: [] }));
  return items.flatMap(({ key, serialized, selection }) => {
    if (!selection || !mentions.includes(serialized)) return [];
    // Connectors are only checked for a new task.
    const isLeftOut = key.kind === 'connector' && context.kind === 'task';
    return isLeftOut ? [] : [{ ...selection, key, serialized }];
  });
}

async function removeAttachments(
  cloudTasks: CloudTasksRpc,
  { scope }: Place,
  attached: readonly CloudAttachment[],
): Promise<void> {
  // What cannot be removed goes with the window.
  await Promise.allSettled(
    attached.map(({ id }) => cloudTasks.removeAttachment.mutate({ scope, id })),
  );
}

/** Returns the path of the file that the part brings along, if any. */
export function pathOf(part: UserMessagePart): string[] {
  if (part.type !== 'data-file' && part.type !== 'data-image') return [];
  return part.data.filePath === undefined ? [] : [part.data.filePath];
}

/**
 * Returns all that the user has written or pasted. Mentions keep their form if the receiver understands them: resources always
 * do, and others if their kind is given.
 */
export function writeText(
  parts: readonly UserMessagePart[],
  understoodKinds: readonly string[] = [],
): string {
  const kinds = [...resourceKinds, ...understoodKinds];
  const texts = parts.map((part) => {
    if (part.type === 'pasted-text-content') return `\n\n${part.text ?? ''}`;
    if (part.type !== 'text') return '';
    if (part.literal) return part.text;
    return mapMentionTokens(part.text, String, (token, source) =>
      kinds.includes(token.kind) ? source : labelOfToken(token),
    ).join('');
  });
  return texts.join('').trim();
}
