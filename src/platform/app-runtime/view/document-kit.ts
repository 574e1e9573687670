import { PREFILL_METHOD } from '#shared/embedded-apps/protocol.ts';
import {
  APP_VIEW_METHODS,
  APP_VIEW_PORT_OFFER,
  APP_VIEW_READY,
  type AppViewDocument,
} from '#shared/apps/views.ts';

const protocol = {
  version: '2026-01-26',
  ready: APP_VIEW_READY,
  offer: APP_VIEW_PORT_OFFER,
  prefill: PREFILL_METHOD,
  methods: APP_VIEW_METHODS,
};

type Protocol = typeof protocol;
type Listener = (payload: unknown) => void;

interface Message {
  id?: number | string;
  method?: string;
  params?: Record<string, unknown>;
  result?: Record<string, unknown>;
  error?: { message: string; data?: { code?: string } };
}

/** Returns the script that gives a view's document the global `nuvikwork`. It has to run before the view's own. */
export function createViewKitScript(): string {
  return `(${String(installViewKit)})(window, ${JSON.stringify(protocol)});`;
}

/**
 * Connects the document with the page that shows it, and defines `nuvikwork`. The document is the application in the
 * protocol of MCP Apps. The published library for that is a hundred times larger, and every view would have to load it.
 * This function is serialised into documents and may reference nothing outside itself.
 */
export function installViewKit(frame: Window, { methods, ...names }: Protocol): void {
  const calls = new Map<
    number | string,
    { resolve: (result: Record<string, unknown>) => void; reject: (error: Error) => void }
  >();
  const listeners = new Map<string, Listener[]>();
  const progress = new Map<unknown, Listener>();
  let lastId = 0;
  let port: MessagePort | undefined;
  let platformAppId: string | undefined;
  let hasUnsavedWork: () => unknown = () => false;
  let zoomTo: Listener = () => undefined;

  const post = (message: object): void => port?.postMessage({ jsonrpc: '2.0', ...message });
  const request = (method: string, params: object): Promise<Record<string, unknown>> =>
    new Promise((resolve, reject) => {
      lastId += 1;
      calls.set(lastId, { resolve, reject });
      post({ id: lastId, method, params });
    });

  const follow = ({ theme, locale, styles }: Record<string, unknown> = {}): void => {
    const root = frame.document.documentElement;
    const { fonts } = (styles as { css?: { fonts?: string } } | undefined)?.css ?? {};
    if (fonts) {
      const rule = frame.document.createElement('style');
      rule.textContent = fonts;
      frame.document.head.append(rule);
    }
    if (typeof theme === 'string') root.style.colorScheme = theme;
    if (typeof locale === 'string') root.lang = locale;
  };

  const accepted = { accepted: true };
  const answer = async (
    method: string,
    params: Record<string, unknown>,
  ): Promise<object | undefined> => {
    switch (method) {
      case methods.event:
        for (const listener of listeners.get(String(params.event)) ?? []) {
          // A listener that fails must not keep the event from the others. The browser reports it.
          try {
            listener(params.payload);
          } catch (error) {
            frame.reportError(error);
          }
        }
        return accepted;
      case methods.progress:
        progress.get(params.callId)?.(params.payload);
        return accepted;
      case methods.checkBeforeClose:
        return { confirmationRequired: Boolean(await hasUnsavedWork()) };
      case methods.fileHeaderAction:
        zoomTo(params.value);
        return accepted;
      case methods.state:
        return accepted;
      case 'ui/resource-teardown':
      case 'ping':
        return {};
      default:
        return undefined;
    }
  };

  const receive = async ({ id, method, params, result, error }: Message): Promise<void> => {
    if (method === undefined) {
      const call = calls.get(id ?? '');
      calls.delete(id ?? '');
      if (error) {
        call?.reject(Object.assign(new Error(error.message), { code: error.data?.code }));
      } else call?.resolve(result ?? {});
      return;
    }
    if (method === 'ui/notifications/host-context-changed') follow(params);
    if (id === undefined) return;
    try {
      const value = await answer(method, params ?? {});
      post(
        value
          ? { id, result: value }
          : { id, error: { code: -32601, message: 'Method not found' } },
      );
    } catch (failure) {
      post({ id, error: { code: -32000, message: String(failure) } });
    }
  };

  const ready = new Promise<void>((resolve, reject) => {
    const connect = ({ source, data, ports }: MessageEvent): void => {
      const { type, grant } = (data ?? {}) as { type?: string; grant?: Partial<AppViewDocument> };
      if (source !== frame.top || type !== names.offer || !ports[0]) return;
      frame.removeEventListener('message', connect);
      [port] = ports;
      platformAppId = grant?.authorization?.authorizationApp?.appId;
      port!.onmessage = (event) => void receive(event.data as Message);
      request('ui/initialize', {
        protocolVersion: names.version,
        appInfo: { name: 'view', version: '1' },
        appCapabilities: {},
      })
        .then(({ hostContext }) => {
          follow(hostContext as Record<string, unknown>);
          post({ method: 'ui/notifications/initialized' });
          resolve();
        })
        .catch(reject);
    };
    frame.addEventListener('message', connect);
    // The page may have loaded later than the view, which therefore speaks first. The message tells nothing.
    frame.top?.postMessage({ type: names.ready }, '*');
  });

  const present = (): void => {
    const { title, head } = frame.document;
    const icons = [...head.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]')].map((link) => ({
      src: link.href,
      theme: /dark|light/.exec(link.media)?.[0],
    }));
    request(methods.present, { title, icons }).catch(() => undefined);
  };
  // Without a connection there is nobody to tell.
  ready
    .then(() => {
      present();
      new MutationObserver(present).observe(frame.document.head, {
        subtree: true,
        childList: true,
        characterData: true,
        attributes: true,
      });
    })
    .catch(() => undefined);

  const kit = {
    ready,
    async call(command: string, input: object = {}, onProgress?: Listener): Promise<unknown> {
      await ready;
      // Views of format 2 know no other name for it.
      if (command === 'chat.input.write') return kit.prefill((input as { text: string }).text);
      lastId += 1;
      const callId = `call-${lastId}`;
      if (onProgress) progress.set(callId, onProgress);
      try {
        return (await request(methods.invoke, { callId, command, input })).value;
      } finally {
        progress.delete(callId);
      }
    },
    getInput: (): Promise<unknown> => kit.call('ui.view.getInput'),
    on(event: string, listener: Listener): void {
      listeners.set(event, [...(listeners.get(event) ?? []), listener]);
    },
    async prefill(text: string): Promise<void> {
      await ready;
      // What the user has already written stays.
      await request(names.prefill, { text, mode: 'append' });
    },
    async getAuthorizationCode(): Promise<string> {
      await ready;
      if (platformAppId === undefined) {
        const message = 'Only applications that were installed from the open platform get codes';
        throw Object.assign(new Error(message), { code: 'CAPABILITY_UNAVAILABLE' });
      }
      return (await request(methods.authorizationCode, { appId: platformAppId })).code as string;
    },
    async setContext(text: string): Promise<void> {
      await ready;
      await request('ui/update-model-context', { content: text ? [{ type: 'text', text }] : [] });
    },
    async setFileHeader(
      { note, zoom }: { note?: string; zoom?: object },
      onZoom: Listener = () => undefined,
    ): Promise<void> {
      await ready;
      zoomTo = onZoom;
      const toolbar = {
        version: 1,
        owner: 'host',
        openEnabled: false,
        revealEnabled: false,
        ...(note !== undefined && { readOnlyLabel: note }),
        ...(zoom && { zoom: { enabled: true, ...zoom } }),
      };
      await request(methods.fileHeader, { toolbar });
    },
    onBeforeClose(check: () => unknown): void {
      hasUnsavedWork = check;
    },
  };
  Object.defineProperty(frame, 'nuvikwork', { value: Object.freeze(kit) });
}
