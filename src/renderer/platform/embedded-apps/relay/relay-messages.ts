import { appError } from '#shared/embedded-apps/errors.ts';
import { copyJson, hasExactKeys, measureJson } from '#shared/embedded-apps/json-data.ts';
import { isExactOrigin, isNonce, RELAY_MESSAGE_PREFIX } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';

const maxMessageBytes = 4096;
const maxTextLength = 4096;

/** The members that each kind of message has besides its type. */
const membersOf = {
  available: [],
  probe: ['attemptId'],
  'app-ready': ['appNonce', 'hostOrigin'],
  ready: ['attemptId', 'relayNonce', 'appNonce'],
  offer: ['attemptId', 'relayNonce', 'appNonce', 'hostOrigin'],
  connected: ['attemptId', 'relayNonce', 'appNonce'],
  'endpoint-ready': ['attemptId', 'relayNonce', 'appNonce'],
  abort: ['attemptId', 'reason'],
} as const;

export type RelayMessageKind = keyof typeof membersOf;
export type RelayEnd = 'closed' | 'failed' | 'navigation';

/** Names one attempt to connect. Either end keeps what it has learnt of it so far. */
export interface RelayAssociation {
  readonly attemptId: string;
  readonly relayNonce?: string;
  readonly appNonce?: string;
}

/** A window message with which a document and its portal set up or end a connection. */
export interface RelayMessage extends Partial<RelayAssociation> {
  readonly type: `${typeof RELAY_MESSAGE_PREFIX}${RelayMessageKind}`;
  readonly hostOrigin?: string;
  readonly reason?: RelayEnd;
}

export const relayFailed = (cause?: unknown): Error =>
  appError('TransportError', 'Relay connection failed', cause === undefined ? {} : { cause });

export function relayMessage(
  kind: RelayMessageKind,
  members: Omit<RelayMessage, 'type'> = {},
): RelayMessage {
  return { type: `${RELAY_MESSAGE_PREFIX}${kind}`, ...members };
}

export function isRelayMessage(data: unknown): data is { type: string } {
  return (
    isRecord(data) && typeof data.type === 'string' && data.type.startsWith(RELAY_MESSAGE_PREFIX)
  );
}

/** Returns a copy of the message, or undefined if the data is none. Throws if it is an invalid one. */
export function parseRelayHandshakeMessage(
  data: unknown,
  ports: readonly MessagePort[],
): RelayMessage | undefined {
  if (!isRelayMessage(data)) return undefined;
  let message: Record<string, unknown>;
  try {
    if ((measureJson(data, maxMessageBytes) ?? Infinity) > maxMessageBytes) throw relayFailed();
    message = copyJson(data) as Record<string, unknown>;
  } catch (error) {
    throw relayFailed(error);
  }
  const kind = data.type.slice(RELAY_MESSAGE_PREFIX.length) as RelayMessageKind;
  if (!Object.hasOwn(membersOf, kind) || !hasValidMembers(kind, message)) throw relayFailed();
  if (ports.length !== (kind === 'offer' ? 1 : 0)) throw relayFailed();
  return message as unknown as RelayMessage;
}

function hasValidMembers(kind: RelayMessageKind, message: Record<string, unknown>): boolean {
  const { hostOrigin, reason } = message;
  const members: string[] = ['type', ...membersOf[kind]];
  if (kind === 'app-ready' && 'attemptId' in message) members.push('attemptId');
  if (kind === 'abort' && ('relayNonce' in message || 'appNonce' in message)) {
    members.push('relayNonce', 'appNonce');
  }
  const nonces = ['attemptId', 'relayNonce', 'appNonce'].filter((name) => name in message);
  return (
    hasExactKeys(message, members) &&
    nonces.every((name) => isNonce(message[name])) &&
    (hostOrigin === undefined || isExactOrigin(hostOrigin)) &&
    (kind !== 'abort' || reason === 'closed' || reason === 'failed' || reason === 'navigation')
  );
}

/**
 * Copies a plain object that has exactly these keys, each with a short text or a number. Returns undefined for anything
 * else, and never throws.
 */
export function readFlatRecord<Key extends string>(
  data: unknown,
  keys: readonly Key[],
): Record<Key, string | number> | undefined {
  try {
    if (!isRecord(data) || measureJson(data, maxMessageBytes) === undefined) return undefined;
    if (Reflect.ownKeys(data).length !== keys.length) return undefined;
    const entries = keys.map((key) => {
      const property = Object.getOwnPropertyDescriptor(data, key);
      const value: unknown = property?.enumerable ? property.value : undefined;
      const isFlat =
        typeof value === 'number' || (typeof value === 'string' && value.length <= maxTextLength);
      if (!isFlat) throw relayFailed();
      return [key, value];
    });
    const copy = Object.fromEntries(entries) as Record<Key, string | number>;
    return measureJson(copy)! <= maxMessageBytes ? copy : undefined;
  } catch {
    return undefined;
  }
}
