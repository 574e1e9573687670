import * as z from 'zod';

const maxMessage = 10_000;

const denialFields = {
  /** "interaction-unresolved": nobody has decided, and nobody can any more. */
  kind: z.enum(['user-rejected', 'policy-blocked', 'interaction-unresolved']),
  /** For the model. */
  message: z.string().max(maxMessage).regex(/\S/),
  /** The domain and the reason, such as "interaction.user-rejected". */
  reasonCode: z
    .string()
    .max(200)
    .regex(/^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/)
    .optional(),
  /** The turn ends as well. */
  interrupt: z.boolean().optional(),
};

const toolDenialSchema = z.object(denialFields);
const sentToolDenialSchema = z.strictObject({ version: z.literal(1), ...denialFields });

/** Why a tool call did not run: the one form for every refusal, whoever it comes from. */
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

/** A denial that comes from another process, or was stored. Undefined when it is none. */
export function parseToolDenial(value: unknown): ToolDenial | undefined {
  const { data } = sentToolDenialSchema.safeParse(value);
  if (!data) return undefined;
  const { version: _, ...denial } = data;
  return denial;
}

/** The first text that says something, no longer than a denial may be. */
export function normalizeToolDenialMessage(message: string | undefined, fallback: string): string {
  return (message?.trim() || fallback).slice(0, maxMessage);
}
