import * as z from 'zod';
import { feedbackIdSchema } from './feedback.ts';

export const questionnairePath = '/api/v1/questionnaires';

const id = z.string().regex(/^[\w-]{1,128}$/);
const score = z.int().min(1).max(5);

/** Says whether the user is asked about a feedback. */
export const questionnairePreparationSchema = z.object({
  should_show: z.boolean(),
  invitation_id: id.nullish(),
  form_id: id.nullish(),
});

export const questionnaireFormSchema = z.object({
  formId: id,
  question: z.string().max(500),
  scoreOptions: z.array(z.object({ score, label: z.string().max(100) })).max(5),
  /** What the user can name as a reason, by score. */
  reasonGroups: z
    .array(
      z.object({
        scores: z.array(score),
        options: z.array(z.object({ id, label: z.string().max(200) })).max(20),
      }),
    )
    .max(5),
});
export type QuestionnaireForm = z.infer<typeof questionnaireFormSchema>;

/** What the user has answered so far. */
export interface QuestionnaireResponse {
  responseId: string;
  /** The version of the stored answer, which the next one must name. */
  revision: number;
  status: 'ISSUED' | 'SUBMITTED';
  score: number | null;
  comment: string;
  reasonOptionIds: string[];
}

export const questionnaireAnswerSchema = z.object({
  revision: z.int().min(0),
  score,
  comment: z.string().max(2000),
  reasonOptionIds: z.array(id).max(20),
});

export const feedbackApiRequestSchema = z.discriminatedUnion('operation', [
  z.object({ operation: z.literal('prepare'), requestId: feedbackIdSchema }),
  z.object({ operation: z.literal('npsForm'), formId: id }),
  z.object({
    operation: z.literal('npsSubmit'),
    responseId: id,
    ...questionnaireAnswerSchema.shape,
  }),
]);
export type FeedbackApiRequest = z.infer<typeof feedbackApiRequestSchema>;
