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
import { escapePointer } from '#shared/embedded-apps/json-pointer.ts';
import {
  ADD_ATTACHMENT_METHOD,
  AGENT_EVENT_DEMAND_METHOD,
  PREFILL_METHOD,
} from '#shared/embedded-apps/protocol.ts';
import type { CheckedValue } from './types.ts';

const mcpSchema = (name: SpecTypeName): StandardSchemaV1 => specTypeSchemas[name];
const nothing = z.strictObject({});

const demand = z.custom((value) => validateAgentEventDemand(value).valid);

const attachmentsSchema = z
  .strictObject({ content: z.array(z.looseObject({ type: z.string() })).min(1) })
  .superRefine(({ content }, context) => {
    const images = content.filter(({ type }) => type === 'image');
    const report = (message: string): void =>
      context.addIssue({ code: 'custom', path: ['content'], message });
    if (images.some(({ mimeType }) => mimeType !== 'image/png' && mimeType !== 'image/jpeg')) {
      report('Expected PNG or JPEG image MIME type');
    }
    const isCanonical = (data: unknown): boolean =>
      typeof data === 'string' && canonicalBase64ByteLength(data) !== undefined;
    if (!images.every(({ data }) => isCanonical(data))) report('Expected canonical image Base64');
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
  [ADD_ATTACHMENT_METHOD]: [z.looseObject({ params: attachmentsSchema }), nothing],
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

/** Checks the params of a built-in request, and says what is wrong with them. Paths begin at the params. */
export function validateJsonRpcRequest(
  method: string,
  params: unknown,
): { valid: true; value: unknown } | { valid: false; issues: { path: string; message: string }[] } {
  if (!Object.hasOwn(methods, method)) {
    return { valid: false, issues: [{ path: '/method', message: 'Unknown request method' }] };
  }
  const result = methods[method]![0]['~standard'].validate({ method, params });
  if (result instanceof Promise) throw new TypeError('The schemas of the protocol are synchronous');
  if (!result.issues) {
    return { valid: true, value: (result.value as { params?: unknown }).params };
  }
  const issues = result.issues.map(({ message, path = [] }) => {
    const keys = path.map((part) => String(typeof part === 'object' ? part.key : part));
    const inside = keys[0] === 'params' ? keys.slice(1) : keys;
    return { path: inside.map((key) => `/${escapePointer(key)}`).join(''), message };
  });
  return { valid: false, issues };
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
