import * as z from 'zod';

const maxMessage = 10_000;

const denialFields = {
  /** "interaction-unresolved" means that the request ended without a decision. */
  kind: z.enum(['user-rejected', 'policy-blocked', 'interaction-unresolved']),
  /** The explanation that the model receives. */
  message: z.string().max(maxMessage).regex(/\S/),
  /** The domain and the reason, such as "interaction.user-rejected". */
  reasonCode: z
    .string()
    .max(200)
    .regex(/^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/)
    .optional(),
  /** If true, the denial also ends the turn. */
  interrupt: z.boolean().optional(),
};

const toolDenialSchema = z.object(denialFields);
const sentToolDenialSchema = z.strictObject({ version: z.literal(1), ...denialFields });

/** Explains why a tool call did not run. Every source of refusals uses this form. */
export type ToolDenial = z.infer<typeof toolDenialSchema>;

export function createToolDenial(
  kind: ToolDenial['kind'],
  message: string,
  more: Pick<ToolDenial, 'reasonCode' | 'interrupt'> = {},
): ToolDenial {
  const { data: denial, error } = toolDenialSchema.safeParse({ kind, message, ...more });
  if (!denial) throw new TypeError(`Tool denial ${String(error.issues[0]?.path[0])} is invalid`);
  return denial;
}

/** Parses a denial that was stored or came from another process. Returns undefined if it is invalid. */
export function parseToolDenial(value: unknown): ToolDenial | undefined {
  const { data } = sentToolDenialSchema.safeParse(value);
  if (!data) return undefined;
  const { version: _, ...denial } = data;
  return denial;
}

/** Returns the message, or the fallback if it is blank, cut to the maximum length. */
export function normalizeToolDenialMessage(message: string | undefined, fallback: string): string {
  return (message?.trim() || fallback).slice(0, maxMessage);
}

/** Tells the agent that the user has refused its call, with what they have written about that. */
export function explainRefusal(words = ''): string {
  const advice = words.trim()
    ? `They say: ${words.trim()}`
    : 'Do not try another way to the same end. Go on without it, or ask what they want instead.';
  return `The user refused this call, so it was not made. ${advice}`;
}

/** The message of a refusal for which the user wrote nothing. */
export const plainRefusal = 'User rejected the permission request.';
