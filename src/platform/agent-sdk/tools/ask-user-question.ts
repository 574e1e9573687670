import * as z from 'zod';
import { type Tool, defineTool } from './tool.ts';

const questions = z
  .array(
    z.object({
      question: z.string().min(1),
      header: z.string().describe('A title of one or two words'),
      options: z
        .array(z.object({ label: z.string().min(1), description: z.string() }))
        .min(2)
        .max(4),
      multiSelect: z.boolean().optional(),
    }),
  )
  .min(1)
  .max(4);

const answered = z.looseObject({
  questions,
  /** The keys are the positions or the texts of the questions. */
  answers: z.record(z.string(), z.union([z.string(), z.array(z.string())])).optional(),
});

/** Creates the question tool. The user's answers arrive with the permission for the call. */
export function askUserQuestionTool(): Tool {
  return defineTool<z.infer<typeof answered>>({
    name: 'AskUserQuestion',
    description:
      'Asks the user to choose when you cannot go on without a decision. The user can also write an ' +
      'answer of their own, so offer no option "other". If you recommend an option, put it first and end its ' +
      'label with "(Recommended)".',
    input: z.object({ questions }),
    approvedInput: answered,
    guard: () => ({}),
    run: (input) => {
      const answers = input.answers ?? {};
      const lines = input.questions.map(({ question }, index) => {
        const answer = answers[index] ?? answers[question];
        return `${question}\n${answer === undefined ? '(no answer)' : [answer].flat().join(', ')}`;
      });
      return { content: lines.join('\n\n'), detail: { questions: input.questions, answers } };
    },
  });
}
