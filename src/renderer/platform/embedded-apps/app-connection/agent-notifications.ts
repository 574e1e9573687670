import {
  type ExtensionCapabilities,
  findAgentEventObstacle,
  getAppAgentEventFormat,
  getHostAgentEvents,
} from '#shared/embedded-apps/agent-event-capabilities.ts';
import {
  MAX_AGENT_EVENT_MESSAGE_BYTES,
  validateAgentEventErrorParams,
  validateAgentEventsParams,
  validateAgentEventsV2Params,
  validateAgentEventV2ErrorParams,
} from '#shared/embedded-apps/agent-event-records.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { measureJson } from '#shared/embedded-apps/json-data.ts';
import type { JsonObject } from '#shared/embedded-apps/json-rpc.ts';
import type { AgentEventProtocol } from '#shared/embedded-apps/protocol.ts';

interface AgentNotification {
  method: string;
  params: JsonObject;
  terminal: boolean;
  version: AgentEventProtocol;
}

interface Agreement {
  selected: AgentEventProtocol | undefined;
  host: ExtensionCapabilities;
  app: ExtensionCapabilities | undefined;
}

const validators = {
  v1: { events: validateAgentEventsParams, error: validateAgentEventErrorParams },
  v2: { events: validateAgentEventsV2Params, error: validateAgentEventV2ErrorParams },
};

/** Throws unless the application expects the notification in exactly this form. */
export function checkAgentNotification(
  { method, params, terminal, version }: AgentNotification,
  { selected, host, app }: Agreement,
): void {
  if (selected !== version) {
    throw appError('ConfigurationError', 'Agent event protocol is not selected');
  }
  const format = getAppAgentEventFormat(app, version);
  if (!format || findAgentEventObstacle(host, version, format)) {
    throw appError('ConfigurationError', 'Agent event format is not supported');
  }
  if (!validators[version][terminal ? 'error' : 'events'](params).valid) {
    throw appError('ConfigurationError', 'Invalid Agent event notification');
  }
  const source = getHostAgentEvents(host, version)?.source;
  const events = terminal ? [] : (params.events as { source: string }[]);
  if (events.some((event) => event.source !== source)) {
    throw appError('ConfigurationError', 'Agent event source does not match capabilities');
  }
  const message = { jsonrpc: '2.0', method, params };
  if ((measureJson(message, MAX_AGENT_EVENT_MESSAGE_BYTES) ?? 0) > MAX_AGENT_EVENT_MESSAGE_BYTES) {
    throw appError('ResourceLimitError', 'Agent notification exceeds the byte limit');
  }
}
