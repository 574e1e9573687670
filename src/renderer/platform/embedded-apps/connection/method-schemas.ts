import {
  type SpecTypeName,
  specTypeSchemas,
  type StandardSchemaV1,
} from '@modelcontextprotocol/client';
import {
  McpUiDownloadFileRequestSchema,
  McpUiDownloadFileResultSchema,
  McpUiHostContextChangedNotificationSchema,
  McpUiInitializedNotificationSchema,
  McpUiInitializeRequestSchema,
  McpUiInitializeResultSchema,
  McpUiMessageRequestSchema,
  McpUiMessageResultSchema,
  McpUiOpenLinkRequestSchema,
  McpUiOpenLinkResultSchema,
  McpUiRequestDisplayModeRequestSchema,
  McpUiRequestDisplayModeResultSchema,
  McpUiResourceTeardownRequestSchema,
  McpUiResourceTeardownResultSchema,
  McpUiSetViewStateRequestSchema,
  McpUiSetViewStateResultSchema,
  McpUiUpdateModelContextRequestSchema,
} from '@modelcontextprotocol/ext-apps/app-bridge';
import * as z from 'zod';
import { validateAgentEventDemand } from '#shared/embedded-apps/agent-event-records.ts';
import { canonicalBase64ByteLength } from '#shared/embedded-apps/base64.ts';
import {
  ADD_ATTACHMENT_METHOD,
  AGENT_EVENT_DEMAND_METHOD,
  PREFILL_METHOD,
} from '#shared/embedded-apps/protocol.ts';
import type { CheckedValue } from './types.ts';

const mcpSchema = (name: SpecTypeName): StandardSchemaV1 => specTypeSchemas[name];
const nothing = z.strictObject({});

const demand = z.custom((value) => validateAgentEventDemand(value).valid);

const attachmentSchema = z.looseObject({ type: z.string() }).refine((block) => {
  if (block.type !== 'image') return true;
  const isImage = block.mimeType === 'image/png' || block.mimeType === 'image/jpeg';
  return (
    isImage && typeof block.data === 'string' && canonicalBase64ByteLength(block.data) !== undefined
  );
});

/** The schemas of a whole request, whose `params` are checked, and of its result. */
const methods: Readonly<Record<string, [request: StandardSchemaV1, result: StandardSchemaV1]>> = {
  ping: [mcpSchema('PingRequest'), mcpSchema('EmptyResult')],
  'tools/list': [mcpSchema('ListToolsRequest'), mcpSchema('ListToolsResult')],
  'tools/call': [mcpSchema('CallToolRequest'), mcpSchema('CallToolResult')],
  'resources/list': [mcpSchema('ListResourcesRequest'), mcpSchema('ListResourcesResult')],
  'resources/templates/list': [
    mcpSchema('ListResourceTemplatesRequest'),
    mcpSchema('ListResourceTemplatesResult'),
  ],
  'resources/read': [mcpSchema('ReadResourceRequest'), mcpSchema('ReadResourceResult')],
  'prompts/list': [mcpSchema('ListPromptsRequest'), mcpSchema('ListPromptsResult')],
  'sampling/createMessage': [
    mcpSchema('CreateMessageRequest'),
    mcpSchema('CreateMessageResultWithTools'),
  ],
  'ui/initialize': [McpUiInitializeRequestSchema, McpUiInitializeResultSchema],
  'ui/open-link': [McpUiOpenLinkRequestSchema, McpUiOpenLinkResultSchema],
  'ui/download-file': [McpUiDownloadFileRequestSchema, McpUiDownloadFileResultSchema],
  'ui/message': [McpUiMessageRequestSchema, McpUiMessageResultSchema],
  'ui/update-model-context': [McpUiUpdateModelContextRequestSchema, mcpSchema('EmptyResult')],
  'ui/set-view-state': [McpUiSetViewStateRequestSchema, McpUiSetViewStateResultSchema],
  'ui/request-display-mode': [
    McpUiRequestDisplayModeRequestSchema,
    McpUiRequestDisplayModeResultSchema,
  ],
  'ui/resource-teardown': [McpUiResourceTeardownRequestSchema, McpUiResourceTeardownResultSchema],
  [PREFILL_METHOD]: [
    z.looseObject({
      params: z.strictObject({
        text: z.string(),
        mode: z.enum(['if-empty', 'append', 'replace']).default('if-empty'),
      }),
    }),
    nothing,
  ],
  [ADD_ATTACHMENT_METHOD]: [
    z.looseObject({ params: z.strictObject({ content: z.array(attachmentSchema).min(1) }) }),
    nothing,
  ],
  [AGENT_EVENT_DEMAND_METHOD]: [z.looseObject({ params: demand }), demand],
};

const notifications: Readonly<Record<string, StandardSchemaV1>> = {
  'notifications/cancelled': mcpSchema('CancelledNotification'),
  'notifications/tools/list_changed': mcpSchema('ToolListChangedNotification'),
  'ui/notifications/initialized': McpUiInitializedNotificationSchema,
  'ui/notifications/host-context-changed': McpUiHostContextChangedNotificationSchema,
};

/** Checks the params of a built-in request. The params of an unknown method are invalid. */
export function checkRequestParams(method: string, params: unknown): CheckedValue {
  return checkParams(
    Object.hasOwn(methods, method) ? methods[method]![0] : undefined,
    method,
    params,
  );
}

export function checkRequestResult(method: string, result: unknown): CheckedValue {
  return Object.hasOwn(methods, method) ? check(methods[method]![1], result) : { valid: false };
}

/** Checks the params of a built-in notification. The params of an unknown one are invalid. */
export function checkNotificationParams(method: string, params: unknown): CheckedValue {
  const schema = Object.hasOwn(notifications, method) ? notifications[method] : undefined;
  return checkParams(schema, method, params);
}

function checkParams(
  schema: StandardSchemaV1 | undefined,
  method: string,
  params: unknown,
): CheckedValue {
  if (!schema) return { valid: false };
  const message = check(schema, { method, ...(params !== undefined && { params }) });
  return message.valid
    ? { valid: true, value: (message.value as { params?: unknown }).params }
    : message;
}

function check(schema: StandardSchemaV1, value: unknown): CheckedValue {
  const result = schema['~standard'].validate(value);
  // All schemas of the protocol are synchronous.
  if (result instanceof Promise || result.issues) return { valid: false };
  return { valid: true, value: result.value };
}
