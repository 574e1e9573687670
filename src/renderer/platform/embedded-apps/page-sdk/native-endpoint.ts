import type { Dispose } from '#shared/async/disposable.ts';
import {
  NATIVE_ENDPOINT_PROPERTY,
  NATIVE_ENDPOINT_VERSION,
} from '#shared/embedded-apps/bridge-channels.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { hasExactKeys } from '#shared/embedded-apps/json-data.ts';
import { isRecord } from '#shared/json.ts';
import {
  STANDARD_WEB_GUEST_PORT,
  type StandardWebPortRequest,
} from '#shared/standard-web/opening.ts';
import { TransportDeadline } from '../transports/transport-deadline.ts';

/** What the desktop application gives to the pages that it shows. */
interface NativeEndpoint {
  readonly version: number;
  readonly request: (message: StandardWebPortRequest, id: string) => Promise<unknown>;
  readonly cancel: (id: string) => void;
}

type Scope = Pick<Window, 'addEventListener' | 'removeEventListener' | 'location'>;

/** Returns the endpoint, or undefined outside the desktop application. Throws if a script could have replaced it. */
export function readNativeEndpoint(scope: object): NativeEndpoint | undefined {
  const property = Object.getOwnPropertyDescriptor(scope, NATIVE_ENDPOINT_PROPERTY);
  if (!property) return undefined;
  if (property.writable !== false || property.configurable !== false) {
    throw appError('ConfigurationError', 'Native endpoint control must be immutable');
  }
  const control: unknown = property.value;
  const isValid =
    hasExactKeys(control, ['version', 'request', 'cancel']) &&
    Object.isFrozen(control) &&
    Object.values(Object.getOwnPropertyDescriptors(control)).every((each) => 'value' in each) &&
    control.version === NATIVE_ENDPOINT_VERSION &&
    typeof control.request === 'function' &&
    typeof control.cancel === 'function';
  if (!isValid) throw appError('ConfigurationError', 'Invalid native endpoint control');
  return control as unknown as NativeEndpoint;
}

interface PortOptions {
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
  /** The application has taken the port back. */
  readonly onRevoked: () => void;
}

/** The latest request of each page. */
const requests = new WeakMap<object, Promise<void>>();

/**
 * Asks the desktop application for a port that leads to the window around this page. The requests of a page take turns,
 * because an offer does not say which of them it answers.
 */
export function requestNativePort(
  scope: Scope,
  endpoint: NativeEndpoint,
  { timeoutMs, signal, onRevoked }: PortOptions,
): Promise<{ port: MessagePort; stopWatching: Dispose }> {
  const id = crypto.randomUUID();
  const former = requests.get(scope);
  return new Promise((resolve, reject) => {
    let state: 'waiting' | 'connected' | 'failed' = 'waiting';
    let markOffered = (): void => {};
    const offered = new Promise<void>((mark) => (markOffered = mark));
    const stopWatching = (): void => scope.removeEventListener('message', receive);
    const abort = (): void => fail(appError('AbortError', 'Connection cancelled'));
    const deadline = new TransportDeadline({
      timeoutMs,
      onTimeout: () => fail(appError('TimeoutError', 'Connection timed out')),
    });
    const settle = (): void => {
      deadline.cancel();
      signal?.removeEventListener('abort', abort);
    };
    const fail = (error: Error): void => {
      if (state !== 'waiting') return;
      state = 'failed';
      settle();
      endpoint.cancel(id);
      reject(error);
    };
    const revoke = (): void => {
      stopWatching();
      onRevoked();
    };
    const receive = ({ source, origin, data, ports }: MessageEvent<unknown>): void => {
      // The application speaks through the page's own window, which no other frame can do.
      const isOwn = source === (scope as unknown) && origin === scope.location.origin;
      if (!isOwn || !isRecord(data) || data.type !== STANDARD_WEB_GUEST_PORT) return;
      if (data.revoked === true) {
        if (state === 'connected') revoke();
        return;
      }
      const [port] = ports;
      if (!port || state === 'connected') return;
      markOffered();
      if (state === 'failed' || !deadline.canContinue()) {
        stopWatching();
        port.close();
        return;
      }
      state = 'connected';
      settle();
      port.addEventListener('close', revoke, { once: true });
      resolve({ port, stopWatching });
    };
    const ask = async (): Promise<void> => {
      await former;
      if (state === 'failed') return;
      scope.addEventListener('message', receive);
      try {
        await endpoint.request({ type: 'connect' }, id);
      } catch (cause) {
        stopWatching();
        fail(appError('TransportError', 'The application refused the connection', { cause }));
        return;
      }
      await offered;
    };
    signal?.addEventListener('abort', abort, { once: true });
    if (signal?.aborted) abort();
    requests.set(scope, ask());
  });
}
