import { APP_VIEW_METHODS, APP_VIEW_PORT_OFFER, APP_VIEW_READY } from '#shared/apps/views.ts';
import { PREFILL_METHOD } from '#shared/embedded-apps/protocol.ts';
import { AppHostConnection } from '../app-connection/app-host-connection.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';

const anything = {
  params: async (value: unknown) => ({ valid: true as const, value }),
  result: async (value: unknown) => ({ valid: true as const, value }),
};

/** Shows a view as the window does. Its test reads `received` and drives `connection`. */
async function showView(address: string, origin: string) {
  const frame = document.createElement('iframe');
  const received: unknown[] = [];
  const presented: unknown[] = [];
  const ready = new Promise<Window>((resolve) => {
    addEventListener('message', ({ source, data }: MessageEvent<{ type?: string }>) => {
      const view = frame.contentWindow?.[0];
      if (view && source === view && data.type === APP_VIEW_READY) resolve(view);
    });
  });
  frame.src = address;
  document.body.append(frame);
  const view = await ready;
  const info = { name: 'host', version: '1' };
  const connection = new AppHostConnection(
    'host',
    info,
    { input: { prefill: {} } },
    { hostContext: { theme: 'dark', locale: 'zh' } },
  );
  for (const method of Object.values(APP_VIEW_METHODS)) {
    connection.registerExtensionMethod(method, anything);
  }
  connection.setHandler(APP_VIEW_METHODS.invoke, (params) => {
    received.push(params);
    return { value: { saved: true } };
  });
  connection.setHandler(APP_VIEW_METHODS.present, (params) => {
    presented.push(params);
    return {};
  });
  connection.setHandler(PREFILL_METHOD, (params) => {
    received.push(params);
    return {};
  });
  const isReady = new Promise<void>((resolve) => connection.addInitialized(resolve));
  const { port1, port2 } = new MessageChannel();
  await connection.connect(new MessagePortTransport(port1));
  view.postMessage({ type: APP_VIEW_PORT_OFFER, grant: {} }, origin, [port2]);
  await isReady;
  return { connection, received, presented };
}

Object.assign(window, { showView, methods: APP_VIEW_METHODS });
