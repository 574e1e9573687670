import * as z from 'zod';
import { getBackgroundTasks } from '#main/lib/agent-engines/engines.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { isProgram } from '#main/lib/files/access/programs.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { CloudCreateResult, CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import {
  cloudWindowCreateAttemptsInputSchema,
  dismissWindowCreateAttemptInputSchema,
} from '#shared/cloud-tasks/attempts.ts';
import {
  type CloudAttachment,
  cloudAttachmentContextSchema,
} from '#shared/cloud-tasks/attachments.ts';
import { cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { cloudScopeSchema } from '#shared/cloud-tasks/cloud-scope.ts';
import {
  cloudAnswerQuestionInputSchema,
  cloudOpenTaskInputSchema,
  cloudOutputInputSchema,
  cloudRespondConfirmationInputSchema,
  cloudSessionPageInputSchema,
  cloudStopTaskInputSchema,
} from '#shared/cloud-tasks/task-inputs.ts';
import type {
  CloudContinueTaskInput,
  CloudCreateTaskInput,
} from '#shared/cloud-tasks/window-draft.ts';
import { getCloudAdmission } from '../admission/cloud-admission.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { capabilitiesChanged, readCloudCapabilities } from './capabilities.ts';
import { getCloudTasks } from './start.ts';
import { readTaskChanges } from './task-changes.ts';
import { windowProcedure } from './window-binding.ts';

const onAttachment = windowProcedure.input(
  z.strictObject({ scope: cloudScopeSchema, id: z.string() }),
);
const attachmentsShape = { scope: cloudScopeSchema, context: cloudAttachmentContextSchema };
const onAttachments = windowProcedure.input(z.strictObject(attachmentsShape));
const attachmentSourceSchema = z.union([
  z.strictObject({ files: z.array(z.string()).min(1) }),
  z.strictObject({
    images: z.array(z.strictObject({ name: z.string(), bytes: z.instanceof(Uint8Array) })).min(1),
  }),
]);
const onOutput = windowProcedure.input(cloudOutputInputSchema);
const onView = windowProcedure.input(cloudOpenTaskInputSchema);

export const taskProcedures = {
  cloudCapabilities: windowProcedure.query(() => readCloudCapabilities()),
  /** Reports what `cloudCapabilities` returns, at once and after each change. */
  contextChanges: windowProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream<void>(followCapabilities, signal);
    do {
      const capabilities = await readCloudCapabilities();
      // The page may have left meanwhile.
      if (signal?.aborted) return;
      yield capabilities;
    } while (!(await changes.next()).done);
  }),

  // The service checks these two, because it reports every message that could not be sent.
  createTask: windowProcedure
    .input(z.custom<CloudCreateTaskInput>())
    .mutation(({ ctx, input }): Promise<CloudCreateResult> =>
      getCloudTasks().createTask(ctx.owner, input),
    ),
  continueTask: windowProcedure
    .input(z.custom<CloudContinueTaskInput>())
    .mutation(({ ctx, input }): Promise<CloudDelivery> =>
      getCloudTasks().continueTask(ctx.owner, input),
    ),
  /** Returns the new tasks whose draft this window can restore, newest first. */
  createAttempts: windowProcedure
    .input(cloudWindowCreateAttemptsInputSchema)
    .query(({ ctx, input }) => getCloudTasks().listCreateAttempts(ctx.owner, input)),
  /** Reports what becomes of the messages of this window. */
  deliveryChanges: windowProcedure.subscription(({ ctx, signal }) =>
    eventStream<CloudDelivery>(
      (listener) => getCloudTasks().onDeliveryChanged(ctx.owner, listener),
      signal,
    ),
  ),
  dismissCreateAttempt: windowProcedure
    .input(dismissWindowCreateAttemptInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().dismissCreateAttempt(ctx.owner, input)),

  openTask: onView.mutation(({ ctx, input }) => getCloudTasks().openTask(ctx.owner, input)),
  /** Connects again if the connection was given up. */
  refreshTask: onView.mutation(({ ctx, input }) => getCloudTasks().openTask(ctx.owner, input)),
  getTaskSnapshot: onView.query(({ ctx, input }) =>
    getCloudTasks().getTaskSnapshot(ctx.owner, input),
  ),
  closeTask: onView.mutation(({ ctx, input }) => getCloudTasks().closeTask(ctx.owner, input)),
  /** Reports the changes of one view. `mergeTaskChange` returns the whole snapshot. */
  taskChanges: windowProcedure
    .input(z.strictObject({ subscriptionId: cloudIdSchema }))
    .subscription(({ ctx, input, signal }) =>
      readTaskChanges(
        (listener) =>
          getCloudTasks().onTaskChanged(ctx.owner, (change) => {
            if (change.subscriptionId === input.subscriptionId) listener(change);
          }),
        signal,
      ),
    ),
  /** Reports tasks that a window has renamed, pinned or deleted. */
  taskInvalidations: windowProcedure.subscription(({ signal }) =>
    eventStream(getCloudTasks().invalidated.on, signal),
  ),
  /** Returns a part of the task's log, from the cursor that the previous part named. */
  sessionPage: windowProcedure
    .input(cloudSessionPageInputSchema)
    .query(({ ctx, input }) => getCloudTasks().sessionPage(ctx.owner, input)),
  stopTask: windowProcedure
    .input(cloudStopTaskInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().stopTask(ctx.owner, input)),
  /** Sends the messages that have stayed back since the user has stopped the task. */
  resumeMessages: windowProcedure
    .input(cloudStopTaskInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().resumeMessages(ctx.owner, input)),
  withdrawMessage: windowProcedure
    .input(cloudStopTaskInputSchema.extend({ attemptId: cloudIdSchema }))
    .mutation(({ ctx, input }) => getCloudTasks().withdrawMessage(ctx.owner, input)),
  answerQuestion: windowProcedure
    .input(cloudAnswerQuestionInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().answerQuestion(ctx.owner, input)),
  respondConfirmation: windowProcedure
    .input(cloudRespondConfirmationInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().respondConfirmation(ctx.owner, input)),
  suggestMessage: windowProcedure
    .input(cloudStopTaskInputSchema)
    .query(({ ctx, input }) => getCloudTasks().suggestMessage(ctx.owner, input)),
  dismissSuggestion: windowProcedure
    .input(cloudStopTaskInputSchema)
    .mutation(({ ctx, input }) => getCloudTasks().dismissSuggestion(ctx.owner, input)),

  /** Lets the user pick files, and starts to upload them. */
  selectAttachments: onAttachments.mutation(({ ctx, input: { scope, context } }) =>
    getCloudTasks().attachments.selectSource(Number(ctx.owner), scope, context),
  ),
  /** Attaches files that the user has dropped, or images that the user has pasted. */
  addAttachment: windowProcedure
    .input(z.strictObject({ ...attachmentsShape, source: attachmentSourceSchema }))
    .mutation(({ ctx, input: { scope, context, source } }) =>
      getCloudTasks().attachments.selectSource(Number(ctx.owner), scope, context, source),
    ),
  listAttachments: onAttachments.query(({ ctx, input: { scope, context } }) =>
    getCloudTasks().attachments.list(Number(ctx.owner), scope, context),
  ),
  attachmentChanges: windowProcedure.subscription(({ ctx, signal }) =>
    eventStream<CloudAttachment>(
      (listener) =>
        getCloudTasks().attachments.onChanged(({ owner, attachment }) => {
          if (owner === Number(ctx.owner)) listener(attachment);
        }),
      signal,
    ),
  ),
  removeAttachment: onAttachment.mutation(({ ctx, input: { scope, id } }) =>
    getCloudTasks().attachments.remove(Number(ctx.owner), scope, id),
  ),
  /** Goes on with an upload that has failed, or asks what has become of one whose end is not known. */
  retryAttachment: onAttachment.mutation(async ({ ctx, input: { scope, id } }) => {
    const { attachments } = getCloudTasks();
    const attachment = await attachments.reconcile(Number(ctx.owner), scope, id);
    return attachment.status === 'ready'
      ? attachment
      : attachments.retry(Number(ctx.owner), scope, id);
  }),

  listOutputs: windowProcedure
    .input(cloudStopTaskInputSchema.extend({ kind: z.enum(['artifact', 'workspace']).optional() }))
    .query(({ ctx, input }) => getCloudTasks().outputs.list(Number(ctx.owner), input)),
  /** Asks where to save the file. */
  downloadOutput: onOutput.mutation(({ ctx, input }) =>
    getCloudTasks().outputs.download(Number(ctx.owner), input),
  ),
  /** Opens a copy in the downloads folder with its program. A program itself is only shown there. */
  openOutput: onOutput.mutation(async ({ ctx, input }) => {
    const folder = getDownloadsDirectory();
    const copy = await getCloudTasks().outputs.copyTo(folder, Number(ctx.owner), input);
    const { app } = getShell();
    await ((await isProgram(copy)) ? app.showInFolder(copy) : app.openPath(copy));
    return { path: copy };
  }),
};

function followCapabilities(listener: () => void): Dispose {
  const stops = [
    capabilitiesChanged.on(listener),
    getCloudContext().subscribeContext(listener),
    getCloudAdmission().onChange(listener),
    getBackgroundTasks().onChanged(listener),
  ];
  return () => disposeAll(stops);
}
