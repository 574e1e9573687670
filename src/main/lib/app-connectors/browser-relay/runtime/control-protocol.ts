import * as z from 'zod';
import { browserTabSchema, relayStatusSchema } from '#shared/app-connectors/browser-relay.ts';

/** The methods between the relay host in the main process and the relay runtime, beside those of MCP. */
export const BROWSER_RELAY_CONTROL_METHODS = {
  // From the runtime to the host.
  RUNTIME_STARTED: 'browser-relay/runtime-started',
  STATUS_CHANGED: 'browser-relay/status-changed',
  TOOLS_CHANGED: 'browser-relay/tools-changed',
  EXTENSION_CONNECTED: 'browser-relay/extension-connected',
  EXTENSION_DISCONNECTED: 'browser-relay/extension-disconnected',
  BROWSER_TAB_HANDOFF_REQUESTED: 'browser-relay/tab-handoff-requested',
  LOG: 'browser-relay/log',
  // From the host to the runtime.
  START: 'browser-relay/start',
  STOP: 'browser-relay/stop',
  SET_ENABLED: 'browser-relay/set-enabled',
  UPDATE_APP_INFO: 'browser-relay/update-app-info',
  SET_ACTIVE_BROWSER_CLIENT: 'browser-relay/set-active-client',
  LIST_TABS: 'browser-relay/list-tabs',
  CAPTURE_TAB_CONTEXT: 'browser-relay/capture-tab-context',
  REFRESH: 'browser-relay/refresh',
} as const;

export const HANDOFF_TIMEOUT_MS = 10_000;
export const LIST_TABS_CONTROL_TIMEOUT_MS = 20_000;
export const CAPTURE_CONTROL_TIMEOUT_MS = 20_000;

const notificationParamsSchema = z
  .looseObject({
    status: z.unknown().optional(),
    reason: z.string().optional(),
    error: z.unknown().optional(),
    client: z.unknown().optional(),
    clientId: z.string().optional(),
    toolsRevision: z.number().optional(),
  })
  .optional();

/** Returns the schema of one of the runtime's notifications. */
export function createBrowserRelayNotificationSchema<Method extends string>(method: Method) {
  return z.object({ method: z.literal(method), params: notificationParamsSchema });
}

export const BrowserRelayStatusResultSchema = relayStatusSchema;
export const BrowserRelayTabsResultSchema = z.object({ tabs: z.array(browserTabSchema) });
export const BrowserRelayCaptureTabContextResultSchema = z.object({
  tab: browserTabSchema,
  text: z.string(),
  isTruncated: z.boolean(),
  checkedTabTarget: z.string().optional(),
});
export const BrowserRelayBrowserTabHandoffRequestedResultSchema = z.object({
  ok: z.boolean(),
  error: z.object({ code: z.string(), message: z.string() }).optional(),
});

export type BrowserTabsResult = z.infer<typeof BrowserRelayTabsResultSchema>;
export type BrowserTabContext = z.infer<typeof BrowserRelayCaptureTabContextResultSchema>;
export type BrowserTabHandoffResult = z.infer<
  typeof BrowserRelayBrowserTabHandoffRequestedResultSchema
>;

export const startParamsSchema = z.object({
  port: z.int(),
  extensionIds: z.array(z.string()),
  appInfo: z.record(z.string(), z.unknown()),
});
export const captureParamsSchema = z.looseObject({
  browserClientId: z.string(),
  tabId: z.int(),
  expectedOrigin: z.string().optional(),
});
