import * as z from 'zod';
import type { HookOutput } from '#platform/agent-sdk/hooks.ts';
import { CodedError } from '#shared/errors.ts';

/** An asynchronous hook continues in the background and makes no decision. */
const asyncOutputSchema = z.strictObject({
  async: z.literal(true),
  asyncTimeout: z.number().optional(),
});

const hookOutputSchema = z.object({
  continue: z.boolean().optional(),
  decision: z.literal('block').optional(),
  reason: z.string().optional(),
  stopReason: z.string().optional(),
  systemMessage: z.string().optional(),
  hookSpecificOutput: z
    .object({
      hookEventName: z.string().optional(),
      // A hook may deny a call. Its "allow" is accepted but never replaces the user's approval.
      permissionDecision: z.enum(['allow', 'deny']).optional(),
      permissionDecisionReason: z.string().optional(),
      updatedInput: z.record(z.string(), z.unknown()).optional(),
      additionalContext: z.string().optional(),
      updatedMCPToolOutput: z.unknown().optional(),
    })
    .optional(),
});

/** Parses a hook's JSON or plain-text output. Throws `HOOK_OUTPUT_INVALID` for malformed JSON output. */
export function parseOutput(answer: string, event: string): HookOutput {
  const text = answer.trim();
  if (text === '') return {};
  if (!text.startsWith('{')) {
    if (event === 'Stop') return { systemMessage: text };
    return { hookSpecificOutput: { hookEventName: event, additionalContext: text } };
  }
  try {
    return readRecord(JSON.parse(text));
  } catch (error) {
    throw new CodedError('HOOK_OUTPUT_INVALID', { cause: error });
  }
}

function readRecord(record: { async?: unknown }): HookOutput {
  if (record.async === true) {
    asyncOutputSchema.parse(record);
    return {};
  }
  const { hookSpecificOutput, ...output } = hookOutputSchema.parse(record);
  if (!hookSpecificOutput) return output;
  const { permissionDecision, ...specific } = hookSpecificOutput;
  return {
    ...output,
    hookSpecificOutput: {
      ...specific,
      ...(permissionDecision === 'deny' ? { permissionDecision } : {}),
    },
  };
}
