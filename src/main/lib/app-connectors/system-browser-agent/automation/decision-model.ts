import * as z from 'zod';
import { SubAgentQueryError } from '#main/lib/agent-engines/models/sub-agent-query-error.ts';
import { isRecord } from '#shared/json.ts';

type ResponseFormat =
  | { type: 'text' | 'json_object' }
  | {
      type: 'json_schema';
      json_schema: { name: string; schema: Record<string, unknown>; strict?: boolean };
    };

const messageSchema = z.object({ role: z.string(), content: z.unknown().optional() });

export const decisionRequestSchema = z.object({
  messages: z.array(messageSchema).default([]),
  response_format: z.unknown().optional(),
});

type Message = z.infer<typeof messageSchema>;

interface DecisionRequest {
  messages: readonly Message[];
  responseFormat?: ResponseFormat;
}

/** Returns the format with the known fields only. Throws for one that is malformed. */
export function normalizeResponseFormat(format: unknown): ResponseFormat | undefined {
  if (format === undefined || format === null) return undefined;
  if (isRecord(format)) {
    const { type, json_schema: definition } = format;
    if (type === 'text' || type === 'json_object') return { type };
    if (type === 'json_schema' && isRecord(definition)) {
      const { name, schema, strict } = definition;
      const isValid =
        typeof name === 'string' &&
        name.trim() !== '' &&
        isRecord(schema) &&
        !Array.isArray(schema);
      if (isValid) {
        const isStrict = typeof strict === 'boolean' && { strict };
        return { type, json_schema: { name, schema, ...isStrict } };
      }
    }
  }
  throw new SubAgentQueryError('Invalid browser agent response format', 400);
}

export function buildSystemPrompt({ messages, responseFormat }: DecisionRequest): string {
  const parts = [
    'You are the decision model for a browser automation agent.',
    'Follow the browser agent task and return only the answer expected by its protocol.',
    ...messages.filter(({ role }) => role === 'system').map(({ content }) => readText(content)),
    responseFormat ? `Return the response in ${responseFormat.type} format.` : '',
  ];
  return parts.filter(Boolean).join('\n\n');
}

/** Returns the conversation without the system messages, and the schema that the answer must follow. */
export function buildPrompt({ messages, responseFormat }: DecisionRequest): string {
  const lines = messages
    .filter(({ role }) => role !== 'system')
    .map(({ role, content }) => `${role}: ${readText(content)}`);
  if (responseFormat?.type === 'json_schema') {
    lines.push(`JSON schema of the answer: ${JSON.stringify(responseFormat.json_schema.schema)}`);
  }
  return lines.join('\n\n');
}

function readText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .flatMap((item: unknown) =>
      isRecord(item) && typeof item.text === 'string' ? [item.text] : [],
    )
    .join('\n');
}
