import { appError } from '#shared/embedded-apps/errors.ts';
import { hasExactKeys } from '#shared/embedded-apps/json-data.ts';
import { isJsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import {
  CONNECTION_POLICY_NAMESPACE,
  DIRECT_TRANSPORT_NAMESPACE,
  DISCOVERY_NAMESPACE,
  DOCUMENT_NAMESPACE,
  isExactOrigin,
  isNonce,
  RELAY_HOST_NAMESPACE,
  RELAY_MESSAGE_PREFIX,
} from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { runAll } from './run-all.ts';
import { type TransportDriver, ValidatedTransport } from './validated-transport.ts';

export interface DirectWindowTransportOptions {
  localWindow: Pick<Window, 'addEventListener' | 'removeEventListener'>;
  peerWindow: Pick<Window, 'postMessage'>;
  /** Only messages of exactly this origin are accepted, and messages are addressed to it. */
  peerOrigin: string;
  connectionNonce: string;
  /** Version 1 posts bare JSON-RPC messages. Version 2 wraps them in an envelope with the nonce. */
  wireVersion: 1 | 2;
  /** Returns whether the document that registered in the peer window is still there. */
  isCurrent?: () => boolean;
  /** Called with every accepted event first. Returns true if it was a control message. */
  consumeControl: (event: MessageEvent<unknown>) => boolean;
  onStarted?: () => void;
  onClosed?: () => void;
}

const controlNamespaces: readonly unknown[] = [
  DISCOVERY_NAMESPACE,
  DOCUMENT_NAMESPACE,
  CONNECTION_POLICY_NAMESPACE,
  RELAY_HOST_NAMESPACE,
];

/** Posts messages between two windows. */
export class DirectWindowTransport extends ValidatedTransport {
  constructor(options: DirectWindowTransportOptions) {
    assertUsable(options);
    super(createWindowDriver(options));
  }
}

function assertUsable(options: DirectWindowTransportOptions): void {
  const { localWindow, peerWindow, peerOrigin, connectionNonce, wireVersion } = options;
  const isUsable =
    (wireVersion === 1 || wireVersion === 2) &&
    isNonce(connectionNonce) &&
    isExactOrigin(peerOrigin) &&
    typeof localWindow?.addEventListener === 'function' &&
    typeof localWindow.removeEventListener === 'function' &&
    typeof peerWindow?.postMessage === 'function' &&
    typeof options.consumeControl === 'function';
  if (isUsable) return;
  const message = 'Direct messaging requires fixed windows and an exact origin';
  throw appError('ConfigurationError', message);
}

function createWindowDriver(options: DirectWindowTransportOptions): TransportDriver {
  const { peerOrigin, connectionNonce, wireVersion } = options;
  const isCurrent = options.isCurrent ?? (() => true);
  let windows: Pick<DirectWindowTransportOptions, 'localWindow' | 'peerWindow'> | undefined =
    options;
  const cleanUp: (() => void)[] = [];
  return {
    start(deliver, deserializeError, isLive) {
      const isAccepted = (event: MessageEvent<unknown>): boolean =>
        isLive() &&
        isCurrent() &&
        event.source === windows?.peerWindow &&
        event.origin === peerOrigin;
      const listen = (
        type: 'message' | 'messageerror',
        handle: (event: MessageEvent<unknown>) => void,
      ): void => {
        const { localWindow } = options;
        const listener = (event: MessageEvent<unknown>): void => {
          if (isAccepted(event)) handle(event);
        };
        localWindow.addEventListener(type, listener);
        cleanUp.push(() => localWindow.removeEventListener(type, listener));
      };
      listen('message', (event) => {
        if (options.consumeControl(event)) return;
        const payload = readPayload(event, options);
        if (payload) deliver(payload.message);
      });
      if (isLive()) listen('messageerror', deserializeError);
      if (isLive()) options.onStarted?.();
    },
    send(message) {
      if (!isCurrent()) {
        const text = 'The registered document is no longer current';
        throw appError('ConnectionClosedError', text);
      }
      const envelope = {
        namespace: DIRECT_TRANSPORT_NAMESPACE,
        version: 1,
        nonce: connectionNonce,
        message,
      };
      windows?.peerWindow.postMessage(wireVersion === 1 ? message : envelope, peerOrigin);
    },
    stop() {
      if (!windows) return;
      windows = undefined;
      runAll([...cleanUp.splice(0), () => options.onClosed?.()]);
    },
  };
}

/** Returns what the event delivers, or undefined if it does not belong to this connection's JSON-RPC traffic. */
function readPayload(
  { data, ports }: MessageEvent<unknown>,
  { wireVersion, connectionNonce }: DirectWindowTransportOptions,
): { message: unknown } | undefined {
  const { namespace, type, nonce } = isRecord(data) ? data : {};
  const isRelayControl = typeof type === 'string' && type.startsWith(RELAY_MESSAGE_PREFIX);
  if (isRelayControl || controlNamespaces.includes(namespace)) return undefined;
  if (namespace !== DIRECT_TRANSPORT_NAMESPACE) {
    return wireVersion === 2 && isJsonRpcMessage(data) ? undefined : { message: data };
  }
  if (wireVersion === 1 || nonce !== connectionNonce) return undefined;
  for (const port of ports) port.close();
  const isValid =
    ports.length === 0 &&
    hasExactKeys(data, ['namespace', 'version', 'nonce', 'message']) &&
    data.version === 1;
  // An absent message is reported as an invalid one.
  return { message: isValid ? data.message : undefined };
}
