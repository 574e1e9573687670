import * as z from 'zod';
import { browserTypes } from '#shared/app-connectors/browser-relay.ts';
import { isRecord } from '#shared/json.ts';
import { BrowserTabCaptureError, capturePauseReasons } from './tab-errors.ts';

/** The messages between the relay and the browser extension. */
export const v2Methods = {
  /** The first message in each direction of a web socket. */
  PROVE: 'prove',
  PING: 'ping',
  PONG: 'pong',
  EXTENSION_INFO: 'extensionInfo',
  APP_INFO: 'appInfo',
  DISCOVER_TOOLS: 'tools/discover',
  INVOKE_TOOL: 'tools/invoke',
  TOOL_PROGRESS: 'tools/progress',
  LIST_TABS: 'tabs/list',
  CAPTURE_CONTEXT: 'tabs/captureContext',
  OPEN_IN_CHAT: 'tabs/openInChat',
} as const;

export const V2_DISCOVER_TIMEOUT_MS = 10_000;
export const V2_COMMAND_TIMEOUT_MS = 60_000;
export const V2_REQUEST_TIMEOUT_MS = 15_000;

const maxShortTextLength = 80;

export type V2Message = Record<string, unknown>;

const shortText = z.string().max(200).catch('').transform(shorten);

/** How an extension describes itself. What it leaves out or gets wrong has a default. */
export const extensionInfoSchema = z.object({
  displayName: shortText,
  browserType: z.enum(browserTypes).catch('other'),
  extensionVersion: shortText,
  extensionInstallType: shortText,
  browserConnectorInstallSourceId: z.uuid().optional().catch(undefined),
  browserId: z.uuid().optional().catch(undefined),
  capabilities: z.array(z.string().max(100)).max(50).catch([]),
});

export const proofSchema = z.object({
  method: z.literal(v2Methods.PROVE),
  params: z.object({ proof: z.string() }),
});

const progressSchema = z.object({
  requestId: z.int(),
  stage: z.string().min(1),
  progress: z.number().optional(),
  message: z.string().optional(),
});

export type V2ToolProgress = z.infer<typeof progressSchema>;

/** What the relay remembers of a request, for its logs. */
export interface V2RequestMetadata {
  method: string;
  tool: string | null;
  action: string | null;
  tabId: number | null;
  quality: string | null;
  /** In epoch milliseconds. */
  sentAt: number;
  timeoutMs: number;
  lastProgress: V2ToolProgress | null;
}

export function getV2RequestMetadata(message: V2Message, timeoutMs: number): V2RequestMetadata {
  const params = isRecord(message.params) ? message.params : {};
  const input = isRecord(params.arguments) ? params.arguments : {};
  const { tabId } = input;
  return {
    method: String(message.method),
    tool: toShortText(params.tool),
    action: toShortText(input.action),
    tabId: typeof tabId === 'number' && Number.isInteger(tabId) && tabId >= 0 ? tabId : null,
    quality: toShortText(input.quality),
    sentAt: Date.now(),
    timeoutMs,
    lastProgress: null,
  };
}

/** Returns undefined for progress that does not follow the protocol. */
export function normalizeV2ToolProgress(params: unknown): V2ToolProgress | undefined {
  const { data } = progressSchema.safeParse(params);
  if (!data) return undefined;
  const { message } = data;
  return { ...data, stage: shorten(data.stage), ...(message && { message: shorten(message) }) };
}

/** Turns the error of a response into an exception. A paused capture has a class of its own. */
export function createV2ResponseError(error: unknown, capturePauseAllowed = false): Error {
  if (!isRecord(error)) return new Error(String(error));
  const { code, details } = error;
  const message =
    typeof error.message === 'string' ? error.message : 'The browser reported an error';
  const reason = capturePauseReasons.find((known) => isRecord(details) && details.reason === known);
  if (capturePauseAllowed && code === 'CAPTURE_UNAVAILABLE' && reason) {
    return new BrowserTabCaptureError(reason, message);
  }
  return Object.assign(new Error(message), typeof code === 'string' && { code });
}

function toShortText(value: unknown): string | null {
  return typeof value === 'string' ? shorten(value) : null;
}

function shorten(text: string): string {
  return text.slice(0, maxShortTextLength);
}
