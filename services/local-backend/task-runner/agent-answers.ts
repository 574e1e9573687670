import * as z from 'zod';

export const answerSchema = z.object({
  outcome: z.enum(['selected', 'cancelled']),
  optionId: z.string().optional(),
  answerTexts: z.array(z.string()).optional(),
});

export type QuestionAnswer = z.infer<typeof answerSchema>;
