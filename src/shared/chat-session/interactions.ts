import * as z from 'zod';

export interface QuestionOption {
  label: string;
  description: string;
  value?: string;
}

export interface InteractionQuestion {
  questionId: string;
  /** The key of this question's answer in `answers`. */
  responseKey: string;
  question: string;
  header: string;
  options: QuestionOption[];
  multiSelect: boolean;
}

/**
 * Describes a request for approval in the interface language. Whoever asks writes it, and `showApproval` prepares it for
 * the eyes of the user.
 */
export interface ApprovalDescription {
  /** One of `toolIcons`, for a tool that has chosen its own. */
  icon?: string;
  /** What will happen, as a short heading in the application's own words. */
  title: string;
  /** The complete command, message, URL or tool call, or the names of the files. */
  subject: string;
  /**
   * Says how a surface that can format text may show the subject: "change" has lines that begin with "+", "-" or a space,
   * "document" is Markdown, and "message" is a text for other people, with the details above it.
   */
  form?: 'change' | 'document' | 'message';
  /**
   * Says where it goes and what it takes along, such as the folder, the recipients and the attachments. A value that
   * speaks for itself has an empty name.
   */
  details?: { name: string; value: string }[];
  /** A sentence or two that say what will change. */
  summary?: string;
  /** The reason that the agent gave. It has not been verified. */
  reason?: string;
  /** Explains why this request needs extra care. */
  warning?: string;
  /** Names the requester if it is not the main agent. */
  requester?: string;
  /**
   * Says what an approval with the scope "task" covers, and for how long. It is absent if each call needs its
   * own approval.
   */
  taskCoverage?: string;
}

/**
 * A description in which nothing is disguised. Only `showApproval` makes one. Surfaces lay it out, and neither add nor
 * leave out anything.
 */
export type ShownApproval = ApprovalDescription & { readonly isShown: true };

/** What every interaction has, whatever it asks. */
export interface InteractionFields {
  /** Identifies the interaction in a response. */
  interactionKey: string;
  /** Usually this is the id of the waiting tool call. */
  interactionId: string;
  subChatId: string;
  /**
   * For a permission, this is "command", "file-change", "file-read", "folder-search", "deletion", "web-page" or
   * "tool".
   */
  semanticKind?: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** A model's explanation of the command, as lines that begin with a bullet. It arrives later, on request. */
  commandIntent?: string;
  commandIntentContext?: { language: string };
  questions?: InteractionQuestion[];
  /** True if a rule, a protected place or a secret asks, whatever the mode is. Then no other agent may answer. */
  isDemanded?: boolean;
  /** "harness-native" when an engine's own permission request is behind it. */
  origin?: 'harness-native';
  /** Set when whoever submitted the turn, such as a chat platform, is expected to answer. */
  answeredBy?: 'source';
  /** Set if only this computer's window may show and answer it, because it changes the application or who may use it. */
  isWindowOnly?: boolean;
  /** The request is denied at `expiresAt` (epoch milliseconds) if nobody has answered. */
  deadline?: { expiresAt: number };
  /** A confirmation's details for a tool-specific view. */
  payload?: Record<string, unknown>;
  /** The part of the turn that asks, such as a sub-agent, as its engine describes it. */
  scope?: Readonly<Record<string, unknown>>;
  /** The number of unprompted calls that the turn has reached, and the tools that it called last. */
  budget?: { limit: number; recentTools: string[] };
  /** The number of identical calls in a row. */
  repeatedTool?: { count: number };
  /** The time of the request, in epoch milliseconds. */
  registeredAt: number;
  /** The time at which the recommended answers are chosen automatically, in epoch milliseconds. */
  autoSelectDeadlineAt?: number;
}

/**
 * Says what is asked. Nothing can be approved without a description. "budget" asks whether to continue after many
 * unprompted calls, and "repeated-tool" the same after many identical ones.
 */
export type AskedOf<Description> =
  | { kind: 'permission' | 'repeated-tool' | 'confirmation'; surfaceDetails: Description }
  | { kind: 'question'; questions: InteractionQuestion[]; surfaceDetails?: undefined }
  | {
      kind: 'budget';
      budget: NonNullable<InteractionFields['budget']>;
      surfaceDetails?: undefined;
    };

/** An approval or question that a running turn is waiting for. */
export type PendingInteraction = InteractionFields & AskedOf<ShownApproval>;

/** An interaction that is approved or denied. */
export type PendingApproval = Extract<PendingInteraction, { surfaceDetails: ShownApproval }>;

/** Names an open interaction by its `interactionKey`. */
export const openInteractionSchema = z.object({ toolUseId: z.string().min(1) });

export const interactionResponseSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('approval'),
    /** The `interactionKey`. */
    toolUseId: z.string().min(1),
    approved: z.boolean(),
    /** "task" also approves what `taskCoverage` describes. By default only this call is approved. */
    scope: z.enum(['once', 'task']).optional(),
    /** Set if the surface that asked gave up without a decision. */
    denialReason: z.enum(['cancelled', 'timed-out']).optional().catch(undefined),
    /** Passed to the agent with a denial. */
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
