import * as z from 'zod';
import { isRecord } from '../json.ts';
import { modelApiFormatSchema } from './model-api-format.ts';

/**
 * These schemas cover the parts of the Anthropic Messages API that we send or read. Unknown fields pass through,
 * so a newer server or a forwarding gateway loses nothing.
 */

const cacheControl = { cache_control: z.looseObject({ type: z.literal('ephemeral') }).optional() };

export const textBlockSchema = z.looseObject({
  type: z.literal('text'),
  text: z.string(),
  ...cacheControl,
});

const base64SourceSchema = z.looseObject({
  type: z.literal('base64'),
  media_type: z.string(),
  data: z.string(),
});
const urlSourceSchema = z.looseObject({ type: z.literal('url'), url: z.string() });

export const imageBlockSchema = z.looseObject({
  type: z.literal('image'),
  source: z.discriminatedUnion('type', [base64SourceSchema, urlSourceSchema]),
  ...cacheControl,
});

const documentBlockSchema = z.looseObject({
  type: z.literal('document'),
  source: z.discriminatedUnion('type', [
    base64SourceSchema,
    urlSourceSchema,
    z.looseObject({ type: z.literal('text'), media_type: z.string(), data: z.string() }),
  ]),
  title: z.string().nullish(),
  ...cacheControl,
});

/**
 * Our own addition to a block that was translated from another format. It holds what the same model must get back
 * with the block, and is never sent to a Messages server.
 */
const providerDataSchema = z.object({
  format: modelApiFormatSchema,
  /** The server's id of a tool call. */
  call_id: z.string().optional(),
  metadata: z.record(z.string(), z.unknown()).optional(),
});
const providerData = { provider_data: providerDataSchema.optional() };

const thinkingBlockSchema = z.looseObject({
  type: z.literal('thinking'),
  thinking: z.string(),
  /** Proves to the server that the thinking is its own; a block without it cannot be sent back. */
  signature: z.string().optional(),
  ...providerData,
});

const redactedThinkingBlockSchema = z.looseObject({
  type: z.literal('redacted_thinking'),
  data: z.string(),
});

const toolUseBlockSchema = z.looseObject({
  type: z.literal('tool_use'),
  id: z.string(),
  name: z.string(),
  input: z.record(z.string(), z.unknown()),
  ...providerData,
  ...cacheControl,
});

const toolResultBlockSchema = z.looseObject({
  type: z.literal('tool_result'),
  tool_use_id: z.string(),
  content: z
    .union([
      z.string(),
      z.array(
        z.discriminatedUnion('type', [textBlockSchema, imageBlockSchema, documentBlockSchema]),
      ),
    ])
    .optional(),
  is_error: z.boolean().optional(),
  ...cacheControl,
});

export const contentBlockSchema = z.discriminatedUnion('type', [
  textBlockSchema,
  imageBlockSchema,
  documentBlockSchema,
  thinkingBlockSchema,
  redactedThinkingBlockSchema,
  toolUseBlockSchema,
  toolResultBlockSchema,
]);

export const modelMessageSchema = z.looseObject({
  role: z.enum(['user', 'assistant']),
  content: z.union([z.string(), z.array(contentBlockSchema)]),
});

const toolDefinitionSchema = z.looseObject({
  name: z.string(),
  description: z.string().optional(),
  input_schema: z.record(z.string(), z.unknown()),
  ...cacheControl,
});

/** The body of POST /v1/messages. */
export const messagesRequestSchema = z.looseObject({
  model: z.string(),
  max_tokens: z.number().int().positive(),
  messages: z.array(modelMessageSchema),
  system: z.union([z.string(), z.array(textBlockSchema)]).optional(),
  tools: z.array(toolDefinitionSchema).optional(),
  tool_choice: z.looseObject({ type: z.string(), name: z.string().optional() }).optional(),
  thinking: z
    .discriminatedUnion('type', [
      z.looseObject({ type: z.literal('enabled'), budget_tokens: z.number().int().positive() }),
      z.looseObject({ type: z.literal('disabled') }),
      z.looseObject({ type: z.literal('adaptive') }),
    ])
    .optional(),
  temperature: z.number().optional(),
  stop_sequences: z.array(z.string()).optional(),
  metadata: z.looseObject({ user_id: z.string().nullish() }).optional(),
  stream: z.boolean().optional(),
});

const tokenCount = z.number().nullish();

const usageSchema = z.looseObject({
  input_tokens: tokenCount,
  output_tokens: tokenCount,
  cache_creation_input_tokens: tokenCount,
  cache_read_input_tokens: tokenCount,
});

/** Describes the response to a request without `stream`, and the empty message that opens a stream. */
export const messagesResponseSchema = z.looseObject({
  id: z.string(),
  type: z.literal('message'),
  role: z.literal('assistant'),
  model: z.string(),
  content: z.array(contentBlockSchema),
  // Some servers leave it out of `message_start`.
  stop_reason: z.string().nullable().default(null),
  stop_sequence: z.string().nullish(),
  usage: usageSchema,
});

const contentDeltaSchema = z.discriminatedUnion('type', [
  z.looseObject({ type: z.literal('text_delta'), text: z.string() }),
  z.looseObject({ type: z.literal('thinking_delta'), thinking: z.string() }),
  z.looseObject({ type: z.literal('signature_delta'), signature: z.string() }),
  z.looseObject({ type: z.literal('input_json_delta'), partial_json: z.string() }),
]);

const emptyContent: Record<string, object> = {
  text: { text: '' },
  thinking: { thinking: '' },
  tool_use: { input: {} },
};

/** Adds the empty content that some servers leave out when they open a block, and removes their nulls. */
export function completeOpeningBlock(block: unknown): unknown {
  if (!isRecord(block)) return block;
  const stated = Object.entries(block).filter(([, value]) => value !== null);
  return { ...emptyContent[String(block.type)], ...Object.fromEntries(stated) };
}

/** Describes the body of a failed request, and the event that ends a stream early. */
const modelErrorSchema = z.looseObject({
  type: z.literal('error'),
  error: z.looseObject({ type: z.string(), message: z.string() }),
  request_id: z.string().nullish(),
});

/** Describes one server-sent event of a streamed answer. Readers skip events that do not match. */
export const messageStreamEventSchema = z.discriminatedUnion('type', [
  z.looseObject({ type: z.literal('message_start'), message: messagesResponseSchema }),
  z.looseObject({
    type: z.literal('content_block_start'),
    index: z.number().int().nonnegative(),
    content_block: z.preprocess(completeOpeningBlock, contentBlockSchema),
  }),
  z.looseObject({
    type: z.literal('content_block_delta'),
    index: z.number().int().nonnegative(),
    delta: contentDeltaSchema,
  }),
  z.looseObject({
    type: z.literal('content_block_stop'),
    index: z.number().int().nonnegative(),
    ...providerData,
  }),
  z.looseObject({
    type: z.literal('message_delta'),
    delta: z.looseObject({
      stop_reason: z.string().nullish(),
      stop_sequence: z.string().nullish(),
    }),
    usage: usageSchema.optional(),
  }),
  z.looseObject({ type: z.literal('message_stop') }),
  z.looseObject({ type: z.literal('ping') }),
  modelErrorSchema,
]);

export type ProviderData = z.infer<typeof providerDataSchema>;
export type TextBlock = z.infer<typeof textBlockSchema>;
export type ImageBlock = z.infer<typeof imageBlockSchema>;
export type ToolUseBlock = z.infer<typeof toolUseBlockSchema>;
export type ToolResultBlock = z.infer<typeof toolResultBlockSchema>;
export type ContentBlock = z.infer<typeof contentBlockSchema>;
export type ModelMessage = z.infer<typeof modelMessageSchema>;
export type MessagesRequest = z.infer<typeof messagesRequestSchema>;
export type MessagesResponse = z.infer<typeof messagesResponseSchema>;
export type ModelUsage = z.infer<typeof usageSchema>;
export type MessageStreamEvent = z.infer<typeof messageStreamEventSchema>;
