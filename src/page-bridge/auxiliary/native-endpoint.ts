import {
  NATIVE_BROWSER_IPC,
  NATIVE_ENDPOINT_PROPERTY,
  NATIVE_ENDPOINT_VERSION,
} from '#shared/embedded-apps/bridge-channels.ts';
import type { BridgeShell } from '../bridge.ts';

interface EndpointHost {
  /** Defines a global of the page that its scripts cannot replace. */
  expose: (name: string, value: object) => void;
  shell: Pick<BridgeShell, 'invoke' | 'send'>;
  page: Pick<Window, 'addEventListener'>;
  document: Pick<Document, 'URL'>;
}

/**
 * Lets a web page reach the desktop application without window messages. Requests that still run when the page is left
 * are cancelled.
 */
export function installNativeBrowserEndpoint({
  expose,
  shell,
  page,
  document,
}: EndpointHost): void {
  const running = new Set<string>();
  const cancel = (id: string): void => {
    if (running.delete(id)) shell.send(NATIVE_BROWSER_IPC.cancel, id);
  };
  const request = async (message: unknown, id: string = crypto.randomUUID()): Promise<unknown> => {
    running.add(id);
    try {
      return await shell.invoke(NATIVE_BROWSER_IPC.request, { id, address: document.URL, message });
    } finally {
      running.delete(id);
    }
  };
  page.addEventListener('pagehide', () => running.forEach(cancel));
  expose(
    NATIVE_ENDPOINT_PROPERTY,
    Object.freeze({ version: NATIVE_ENDPOINT_VERSION, request, cancel }),
  );
}
