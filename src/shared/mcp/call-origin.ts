import * as z from 'zod';

/** The `_meta` key under which an engine describes a tool call to the gateway. */
export const callOriginKey = 'nuvikwork/call';

/** Links approvals and hooks to the engine's transcript. It is optional and grants nothing. */
export const callOriginSchema = z.object({
  toolUseId: z.string().optional(),
  /** The call that started the calling sub-agent; null for the main agent. */
  parentToolUseId: z.string().nullable().optional(),
  sessionId: z.string().optional(),
  model: z.string().optional(),
});

export type CallOrigin = z.infer<typeof callOriginSchema>;
