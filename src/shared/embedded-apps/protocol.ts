/** The control namespaces of window messages. A transport never treats their messages as JSON-RPC. */
export const DISCOVERY_NAMESPACE = 'nuvikwork/connection';
export const DOCUMENT_NAMESPACE = 'nuvikwork/document';
export const CONNECTION_POLICY_NAMESPACE = 'nuvikwork/connection-policy';
export const RELAY_HOST_NAMESPACE = 'nuvikwork/relay-host';
/** Messages about the title and the icons of a document that is connected through a portal. */
export const DOCUMENT_INFO_NAMESPACE = 'nuvikwork/document-info';

/** Relay control messages begin their `type` with this prefix. */
export const RELAY_MESSAGE_PREFIX = 'nuvikwork/transport/relay/';
export const DIRECT_TRANSPORT_NAMESPACE = 'nuvikwork/transport/direct';

/** The keys of the product's extensions under `experimental` in the capabilities of either end. */
export const ANNOTATIONS_EXTENSION = 'nuvikwork/annotations/v1';
export const AGENT_EVENTS_V1_EXTENSION = 'nuvikwork/agent-events/v1';
export const AGENT_EVENTS_V2_EXTENSION = 'nuvikwork/agent-events/v2';
export const INPUT_EXTENSION = 'nuvikwork/ui/input';

/** Asks a document to show another input, in place of loading it again. */
export const NAVIGATE_METHOD = 'nuvikwork/navigation/v1/navigate';

export const ANNOTATION_CHANGE_V2_METHOD = `${ANNOTATIONS_EXTENSION}/changeV2`;
export const PREFILL_METHOD = `${INPUT_EXTENSION}/prefill`;
export const ADD_ATTACHMENT_METHOD = `${INPUT_EXTENSION}/add-attachment`;

export const AGENT_EVENT_METHODS = {
  v1: {
    events: `${AGENT_EVENTS_V1_EXTENSION}/events`,
    error: `${AGENT_EVENTS_V1_EXTENSION}/error`,
  },
  v2: {
    events: `${AGENT_EVENTS_V2_EXTENSION}/events`,
    error: `${AGENT_EVENTS_V2_EXTENSION}/error`,
  },
} as const;
export const AGENT_EVENT_DEMAND_METHOD = `${AGENT_EVENTS_V2_EXTENSION}/demand`;

export type AgentEventProtocol = keyof typeof AGENT_EVENT_METHODS;

const noncePattern = /^[0-9a-f]{32}$/;

export function isNonce(value: unknown): value is string {
  return typeof value === 'string' && noncePattern.test(value);
}

/** Returns 128 random bits as 32 lowercase hexadecimal characters. */
export function createNonce(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Returns whether a value is an HTTP or HTTPS origin, written exactly as browsers report it. */
export function isExactOrigin(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const { origin, protocol } = new URL(value);
  return origin === value && (protocol === 'https:' || protocol === 'http:');
}
