import { errorMessage } from '#shared/errors.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestBridge, GuestBridgeOptions } from './api.ts';
import type { GuestScripts } from './guest-scripts.ts';
import type { GuestTarget } from './target.ts';

interface ExecutionContext {
  id: number;
  uniqueId: string;
  /** "://" for an empty page. */
  origin: string;
  auxData?: { frameId?: string; isDefault?: boolean };
}

interface PageMessage {
  channel: string;
  args: unknown[];
  /** Present if the page waits for an answer. */
  call?: number;
}

type HostMessage =
  | { call: number; value?: unknown }
  | { call: number; error: string }
  | { channel: string; value?: unknown };

/** In characters. A page keeps larger data in files, and a hostile one must not fill our memory. */
const maxMessageLength = 8 * 1024 * 1024;
let lastBridge = 0;

/** The lines between the main documents of one guest and the application. */
export class GuestBridges {
  readonly #scripts: GuestScripts;
  readonly #address: () => string;
  readonly #bridges = new Map<string, GuestBridgeOptions['answer']>();
  #target: GuestTarget | undefined;
  /** The script world of the main document. Numbers repeat after a change of process, unique ids do not. */
  #document: ExecutionContext | undefined;

  constructor(scripts: GuestScripts, address: () => string) {
    this.#scripts = scripts;
    this.#address = address;
  }

  /** Follows a page of the browser. Call it before the page reports its first document. */
  watch(target: GuestTarget): void {
    this.#target = target;
    this.#document = undefined;
    target.on<{ context: ExecutionContext }>('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData ?? {};
      if (frameId === target.targetId && isDefault) this.#document = context;
    });
    target.on<{ name: string; payload: string; executionContextId: number }>(
      'Runtime.bindingCalled',
      ({ name, payload, executionContextId }) => {
        const answer = this.#bridges.get(name);
        // The browser also gives the function to frames of the same site, whose calls count for nothing.
        if (!answer || executionContextId !== this.#document?.id) return;
        if (payload.length > maxMessageLength) return;
        void this.#receive(name, answer, payload);
      },
    );
  }

  async install(target: GuestTarget): Promise<void> {
    const names = Array.from(this.#bridges.keys());
    await Promise.all(names.map((name) => target.send('Runtime.addBinding', { name })));
  }

  async add({ script, answer }: GuestBridgeOptions): Promise<GuestBridge> {
    lastBridge += 1;
    const name = `__guestBridge${lastBridge}`;
    this.#bridges.set(name, answer);
    const [removeScript] = await Promise.all([
      this.#scripts.add(`(() => {
        const __name = (value) => value;
        (${String(connectDocument)})(window, ${JSON.stringify({ name, maxMessageLength })}, ${script});
      })();`),
      this.#target?.send('Runtime.addBinding', { name }),
    ]);
    const findAddress = (): string => this.#findAddress();
    return {
      get address() {
        return findAddress();
      },
      post: (channel, value) => this.#post(name, { channel, value }, this.#document),
      dispose: () => {
        if (!this.#bridges.delete(name)) return;
        removeScript();
        this.#target?.send('Runtime.removeBinding', { name }).catch(ignoreGone);
      },
    };
  }

  async #receive(name: string, answer: GuestBridgeOptions['answer'], payload: string) {
    const from = this.#document;
    const address = this.#findAddress();
    let call: number | undefined;
    try {
      const message = JSON.parse(payload) as PageMessage;
      call = message.call;
      const value = await answer(String(message.channel), [...message.args], { address });
      if (call !== undefined) this.#post(name, { call, value }, from);
    } catch (error) {
      if (call !== undefined) this.#post(name, { call, error: errorMessage(error) }, from);
    }
  }

  /** A new document can call before its address is known, and must not pass for the former one. */
  #findAddress(): string {
    const address = this.#address();
    const origin = this.#document?.origin ?? '';
    if (URL.parse(address)?.origin === origin) return address;
    return URL.parse(origin)?.href ?? 'about:blank';
  }

  /** Reaches only the given document, not one that has taken its place. */
  #post(name: string, message: HostMessage, document: ExecutionContext | undefined): void {
    if (!document) return;
    const expression = `globalThis[${JSON.stringify(name)}]?.(${JSON.stringify(message)})`;
    this.#target
      ?.send('Runtime.evaluate', { expression, uniqueContextId: document.uniqueId })
      .catch(() => {
        // The document has gone.
      });
  }
}

/**
 * Turns the browser's function `name` into the shell that `install` gives to the page. This function is serialised, so
 * it may reference nothing but its arguments.
 */
function connectDocument(
  scope: Window,
  { name, maxMessageLength: maxLength }: { name: string; maxMessageLength: number },
  install: (shell: object) => void,
): void {
  const globals = scope as unknown as Record<string, unknown>;
  const post = globals[name] as (payload: string) => void;
  const tell = (message: object): void => {
    const payload = JSON.stringify(message);
    if (payload.length > maxLength) throw new Error('MESSAGE_TOO_LARGE');
    post(payload);
  };
  delete globals[name];
  if (scope.top !== scope) return;
  const calls = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >();
  const listeners = new Set<{ channel: string; listener: (value: unknown) => void }>();
  let lastCall = 0;

  const receive = (message: Record<string, unknown>): void => {
    if (typeof message.channel === 'string') {
      for (const { channel, listener } of listeners) {
        if (channel === message.channel) listener(message.value);
      }
      return;
    }
    const call = calls.get(message.call as number);
    calls.delete(message.call as number);
    if (typeof message.error === 'string') call?.reject(new Error(message.error));
    else call?.resolve(message.value);
  };
  Object.defineProperty(scope, name, { value: receive });

  install({
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        lastCall += 1;
        tell({ channel, args, call: lastCall });
        calls.set(lastCall, { resolve, reject });
      }),
    send: (channel: string, ...args: unknown[]) => tell({ channel, args }),
    on: (channel: string, listener: (value: unknown) => void) => {
      const entry = { channel, listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
  });
}
