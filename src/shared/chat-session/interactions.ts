import * as z from 'zod';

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

/** What a person needs to know before they allow something, in the language of the interface. Plain text. */
export interface ApprovalDescription {
  /** Who wants it, if it is not the agent itself. */
  requester?: string;
  /** What kind of thing it is, as a short heading. */
  title: string;
  /**
   * The command, file or address, or the tool with its arguments, complete. Files in the folder of the task are
   * told from there, others from the user's home.
   */
  subject: string;
  /**
   * The folder in which a command runs, or in which the files above are, as people know it. Absent for the folder
   * that was made for the task, because it goes without saying.
   */
  directory?: string;
  /** Why, in the words of the model: a claim, not a fact. */
  reason?: string;
  /** Why this one deserves a second look. */
  warning?: string;
  /** What a yes with the scope "task" covers, and for how long. Absent when each call needs its own yes. */
  taskCoverage?: string;
}

/** Something for which a running turn waits for a person. */
export interface PendingInteraction {
  /** By which it is answered. */
  interactionKey: string;
  /** As a rule the id of the tool call that waits. */
  interactionId: string;
  subChatId: string;
  /**
   * "budget": the agent has done much without asking anybody, and may go on or stop. "repeated-tool": it does
   * the same again and again, although it may.
   */
  kind: 'permission' | 'question' | 'budget' | 'repeated-tool' | 'confirmation';
  /**
   * Of a permission: "command", "file-change", "file-read", "folder-search", "deletion", "web-page" or "tool".
   */
  semanticKind?: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** Of everything that is allowed or refused. */
  surfaceDetails?: ApprovalDescription;
  questions?: InteractionQuestion[];
  /** Milliseconds. */
  registeredAt: number;
  /** When the recommended answers are taken if nobody answers; milliseconds. */
  autoSelectDeadlineAt?: number;
}

/** By its `interactionKey`. */
export const openInteractionSchema = z.object({ toolUseId: z.string().min(1) });

export const interactionResponseSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('approval'),
    /** The `interactionKey`. */
    toolUseId: z.string().min(1),
    approved: z.boolean(),
    /** "task": also what `taskCoverage` says. Only this one call without it. */
    scope: z.enum(['once', 'task']).optional(),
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
