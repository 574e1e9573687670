import { z } from 'zod';

export interface QuestionOption {
  label: string;
  description: string;
  value?: string;
}

export interface InteractionQuestion {
  questionId: string;
  /** The name of its answer in `answers`. */
  responseKey: string;
  question: string;
  header: string;
  options: QuestionOption[];
  multiSelect: boolean;
}

/** Something for which a running turn waits for a person. */
export interface PendingInteraction {
  /** By which it is answered. */
  interactionKey: string;
  /** As a rule the id of the tool call that waits. */
  interactionId: string;
  subChatId: string;
  kind: 'permission' | 'question' | 'budget' | 'repeated-tool' | 'confirmation';
  semanticKind?: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  questions?: InteractionQuestion[];
  /** Milliseconds. */
  registeredAt: number;
  /** When the recommended answers are taken if nobody answers; milliseconds. */
  autoSelectDeadlineAt?: number;
}

export const interactionResponseSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('approval'),
    /** The `interactionKey`. */
    toolUseId: z.string().min(1),
    approved: z.boolean(),
    /** What the agent is told beside a refusal. */
    message: z.string().optional(),
    /** For questions: the tool's input with `answers`, from `responseKey` to the chosen labels or a text. */
    updatedInput: z.record(z.string(), z.unknown()).optional(),
  }),
  z.object({
    kind: z.literal('budget'),
    toolUseId: z.string().min(1),
    choice: z.enum(['continue', 'abort']),
  }),
]);

export type InteractionResponse = z.infer<typeof interactionResponseSchema>;
