import { appError } from '#shared/embedded-apps/errors.ts';
import type { AppTransport } from './app-transport.ts';
import { runAll } from './run-all.ts';
import { type TransportDriver, ValidatedTransport } from './validated-transport.ts';

/** Ports never leave it: a port that has served one connection may still hold messages of that connection. */
const claimedPorts = new WeakSet<object>();

const requiredOperations = [
  'addEventListener',
  'removeEventListener',
  'start',
  'postMessage',
  'close',
] as const;

/** Reserves a port for one transport. Throws if it is unusable or has belonged to a transport before. */
export function claimMessagePort(port: MessagePort): void {
  if (!isUsablePort(port)) {
    throw appError('ConfigurationError', 'A usable MessagePort is required');
  }
  if (claimedPorts.has(port)) {
    throw appError('ConnectionStateError', 'MessagePort already belongs to a Transport');
  }
  claimedPorts.add(port);
}

function isUsablePort(port: unknown): boolean {
  try {
    const candidate = port as Record<string, unknown>;
    return (
      typeof port === 'object' &&
      port !== null &&
      requiredOperations.every((operation) => typeof candidate[operation] === 'function')
    );
  } catch {
    return false;
  }
}

/** Exchanges messages over a message port. */
export class MessagePortTransport implements AppTransport {
  readonly #inner: ValidatedTransport;

  constructor(port: MessagePort) {
    claimMessagePort(port);
    this.#inner = new ValidatedTransport(createPortDriver(port));
  }

  start(): Promise<void> {
    return this.#inner.start();
  }

  send(...[message]: Parameters<AppTransport['send']>): Promise<void> {
    return this.#inner.send(message);
  }

  close(): Promise<void> {
    return this.#inner.close();
  }

  get onmessage(): AppTransport['onmessage'] {
    return this.#inner.onmessage;
  }

  set onmessage(listener: AppTransport['onmessage']) {
    this.#inner.onmessage = listener;
  }

  get onerror(): AppTransport['onerror'] {
    return this.#inner.onerror;
  }

  set onerror(listener: AppTransport['onerror']) {
    this.#inner.onerror = listener;
  }

  get onclose(): AppTransport['onclose'] {
    return this.#inner.onclose;
  }

  set onclose(listener: AppTransport['onclose']) {
    this.#inner.onclose = listener;
  }
}

function createPortDriver(claimedPort: MessagePort): TransportDriver {
  let port: MessagePort | undefined = claimedPort;
  const cleanUp: (() => void)[] = [];
  return {
    start(deliver, deserializeError, isLive) {
      const listen = (type: 'message' | 'messageerror', listener: (event: Event) => void): void => {
        claimedPort.addEventListener(type, listener);
        cleanUp.push(() => claimedPort.removeEventListener(type, listener));
      };
      listen('message', (event) => {
        if (isLive()) deliver((event as MessageEvent<unknown>).data);
      });
      if (isLive()) {
        listen('messageerror', () => {
          if (isLive()) deserializeError();
        });
      }
      if (isLive()) claimedPort.start();
    },
    send(message) {
      port?.postMessage(message);
    },
    stop() {
      if (!port) return;
      port = undefined;
      runAll([...cleanUp.splice(0), () => claimedPort.close()]);
    },
  };
}
