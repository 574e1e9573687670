import { measureJson } from './json-data.ts';
import {
  DISCOVERY_NAMESPACE,
  DISCOVERY_VERSION,
  isExactOrigin,
  isNonce,
  OLDER_DISCOVERY_VERSION,
} from './protocol.ts';

const maxMessageBytes = 4096;
const commonKeys = ['namespace', 'version', 'type', 'nonce', 'mode'];

/** A window message with which an application document and its host agree on a transport. */
export interface EndpointDiscoveryMessage {
  namespace: typeof DISCOVERY_NAMESPACE;
  version: number;
  type: 'discover' | 'offer';
  nonce: string;
  /** Messages travel between the two windows, or over the message port that the offer transfers. */
  mode: 'window' | 'message-port';
  /** The exact origin of the host. Only an offer has it. */
  hostOrigin?: string;
  /** Identifies the document that the host has registered in its frame. Only a discover message may have it. */
  documentNonce?: string;
}

/** Returns a copy of the message, or undefined if it is not a discovery message for this direction. Never throws. */
export function parseEndpointDiscoveryMessage(
  data: unknown,
  direction: 'app-to-host' | 'host-to-app',
  transferredPorts: number,
): EndpointDiscoveryMessage | undefined {
  const message = readFields(data);
  if (!message || !hasValidFields(message)) return undefined;
  const isOffer = message.type === 'offer';
  if (message.type !== (direction === 'host-to-app' ? 'offer' : 'discover')) return undefined;
  if (isOffer ? !isExactOrigin(message.hostOrigin) : !hasValidDocumentNonce(message)) {
    return undefined;
  }
  const extraKeys = isOffer ? ['hostOrigin'] : 'documentNonce' in message ? ['documentNonce'] : [];
  const keys = [...commonKeys, ...extraKeys];
  const hasExactFields =
    Object.keys(message).length === keys.length && keys.every((key) => Object.hasOwn(message, key));
  const expectedPorts = isOffer && message.mode === 'message-port' ? 1 : 0;
  if (!hasExactFields || transferredPorts !== expectedPorts) return undefined;
  return message as unknown as EndpointDiscoveryMessage;
}

/** Copies a plain record of strings and numbers. Returns undefined for anything else. */
function readFields(data: unknown): Record<string, string | number> | undefined {
  try {
    if (typeof data !== 'object' || data === null) return undefined;
    const prototype: unknown = Object.getPrototypeOf(data);
    if (prototype !== null && prototype !== Object.prototype) return undefined;
    const keys = Reflect.ownKeys(data);
    if (keys.length < 4 || keys.length > 7) return undefined;
    const fields: Record<string, string | number> = {};
    for (const key of keys) {
      const property = Object.getOwnPropertyDescriptor(data, key);
      const value: unknown = property?.enumerable ? property.value : undefined;
      if (typeof key !== 'string' || (typeof value !== 'string' && typeof value !== 'number')) {
        return undefined;
      }
      fields[key] = value;
    }
    const bytes = measureJson(fields, maxMessageBytes);
    return bytes !== undefined && bytes <= maxMessageBytes ? fields : undefined;
  } catch {
    return undefined;
  }
}

function hasValidFields(message: Record<string, string | number>): boolean {
  const { namespace, version, nonce, mode } = message;
  if (namespace !== DISCOVERY_NAMESPACE || !isNonce(nonce)) return false;
  if (mode === 'message-port') return version === DISCOVERY_VERSION;
  return (
    mode === 'window' && (version === DISCOVERY_VERSION || version === OLDER_DISCOVERY_VERSION)
  );
}

function hasValidDocumentNonce(message: Record<string, string | number>): boolean {
  return message.documentNonce === undefined || isNonce(message.documentNonce);
}
