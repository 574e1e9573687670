import * as z from 'zod';
import { idempotencyKeySchema } from '#shared/cloud-sessions/protocol.ts';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { cloudAttachmentId, validateUserMessageParts } from './cloud-message.ts';
import { cloudIdListSchema, cloudIdSchema } from './cloud-records.ts';
import { cloudScopeSchema } from './cloud-scope.ts';

const maxMaterials = 50;
/** The size limit of a stored draft, including its envelope. */
const recoveryBudgetBytes = 4 * 1024 * 1024;
const recoveryOverheadBytes = 1024;

const messageFields = z.strictObject({
  text: z.string(),
  attachmentIds: cloudIdListSchema,
  modeId: cloudIdSchema.optional(),
  thinkingLevel: z.string().min(1).optional(),
  connectorIds: cloudIdListSchema,
  skillIds: cloudIdListSchema,
  /** The selected online resources, identified by their keys. */
  externalReferences: z.array(z.looseObject({ key: cloudIdSchema })).optional(),
  userMessageParts: z.array(z.unknown()).optional(),
  resourceSelections: z.array(z.looseObject({ serialized: z.string() })).optional(),
  requiredConnectors: cloudIdListSchema.optional(),
  pagesPublishAccess: z.looseObject({}).optional(),
});
export type CloudMessageFields = z.infer<typeof messageFields>;

const draftFields = messageFields.extend({
  draftId: cloudIdSchema,
  draftRevision: z.int().nonnegative(),
  projectId: cloudIdSchema.optional(),
  /** The user's other computer that is to run the task. */
  computerId: cloudIdSchema.optional(),
});

/** The draft of a cloud task's first message, as its window stores it. */
export const cloudWindowDraftSchema = draftFields.superRefine(refineCloudWindowDraftSchema);
export type CloudWindowDraft = z.infer<typeof cloudWindowDraftSchema>;

/** What a window sends to start a task. The attempt id is new for each message that the user sends. */
export const cloudCreateTaskInputSchema = draftFields
  .extend({ scope: cloudScopeSchema, attemptId: idempotencyKeySchema })
  .superRefine(refineCloudWindowDraftSchema);
export type CloudCreateTaskInput = z.infer<typeof cloudCreateTaskInputSchema>;

/** What a window sends to continue a task. */
export const cloudContinueTaskInputSchema = messageFields
  .extend({ scope: cloudScopeSchema, taskId: cloudIdSchema, attemptId: idempotencyKeySchema })
  .superRefine(refineCloudWindowDraftSchema);
export type CloudContinueTaskInput = z.infer<typeof cloudContinueTaskInputSchema>;

function refineCloudWindowDraftSchema(
  draft: CloudMessageFields,
  context: z.core.$RefinementCtx<CloudMessageFields>,
): void {
  const refuse = (field: keyof CloudMessageFields, message: string): void =>
    context.addIssue({ code: 'custom', path: [field], message });
  if (draft.thinkingLevel !== undefined && draft.modeId === undefined) {
    refuse('thinkingLevel', '思考强度必须绑定模型');
  }
  const keys = draft.externalReferences?.map(({ key }) => key) ?? [];
  if (!cloudIdListSchema.safeParse(keys).success) refuse('externalReferences', 'Invalid input');
  if (!hasMatchingParts(draft)) {
    refuse('userMessageParts', '正文与批注 parts 不一致，或材料无效或超出额度');
  }
  if (utf8Length(JSON.stringify(draft)) + recoveryOverheadBytes > recoveryBudgetBytes) {
    refuse('text', '草稿超出单窗口恢复预算');
  }
}

function hasMatchingParts({ text, attachmentIds, userMessageParts }: CloudMessageFields): boolean {
  if (!userMessageParts) return true;
  try {
    const message = validateUserMessageParts(userMessageParts);
    const materials = new Set([
      ...attachmentIds.map((id) => `attachment ${id}`),
      ...message.resources.map(({ id, ref }) => {
        if (ref === undefined) return `resource ${id}`;
        const attachmentId = cloudAttachmentId(ref);
        return attachmentId === undefined ? `reference ${ref}` : `attachment ${attachmentId}`;
      }),
    ]);
    return message.text === text && materials.size <= maxMaterials;
  } catch {
    return false;
  }
}
