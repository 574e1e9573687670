import * as z from 'zod';

export const answerFeedbackPath = '/api/v1/answer-feedback';

const id = z.string().regex(/^[\w-]{1,128}$/);
const maxCommentLength = 2000;

const opinionSchema = z.object({
  attitude: z.enum(['like', 'dislike', 'none']),
  reasonOptionIds: z.array(id).max(20),
  comment: z.string().max(maxCommentLength),
});

/** The user's stored opinion of an answer. */
export const answerFeedbackViewSchema = opinionSchema.extend({ revision: z.int().min(0) });
export type AnswerFeedbackView = z.infer<typeof answerFeedbackViewSchema>;

/** A change of an opinion. The same request may be sent again until its result is known. */
export const answerFeedbackPatchSchema = opinionSchema
  .partial()
  .extend({ expectedRevision: z.int().min(0), requestId: id });
export type AnswerFeedbackPatch = z.infer<typeof answerFeedbackPatchSchema>;

/** What the comment form asks for. Without options it is only a comment box. */
export const answerFeedbackFormSchema = z.object({
  formId: id,
  templateKey: z.string(),
  options: z.array(z.object({ id, label: z.string() })),
  otherOptionId: id.optional(),
  commentMaxLength: z.int().positive(),
  /** Whether the service keeps opinions only on this computer. */
  isLocalOnly: z.boolean().optional(),
});
export type AnswerFeedbackForm = z.infer<typeof answerFeedbackFormSchema>;

export const commentForm: AnswerFeedbackForm = {
  formId: 'comment',
  templateKey: 'turn_comment',
  options: [],
  commentMaxLength: maxCommentLength,
};
