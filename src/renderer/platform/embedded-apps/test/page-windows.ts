import {
  NATIVE_ENDPOINT_PROPERTY,
  NATIVE_ENDPOINT_VERSION,
} from '#shared/embedded-apps/bridge-channels.ts';
import { STANDARD_WEB_GUEST_PORT } from '#shared/standard-web/opening.ts';

/** A page's own window, as far as connections need it. Its messages are delivered as in a browser. */
export interface TestPage extends EventTarget {
  readonly location: { readonly origin: string; readonly href: string };
  readonly document: Document;
  parent: unknown;
}

export function createPage(origin: string): TestPage {
  const page = Object.assign(new EventTarget(), {
    location: { origin, href: `${origin}/` },
    document: document.implementation.createHTMLDocument('Page'),
    parent: undefined as unknown,
  });
  page.parent = page;
  return page;
}

/** Returns what each of two pages sees of the other one's window. */
export function connectPages(a: TestPage, b: TestPage): { aInB: Window; bInA: Window } {
  const views: { aInB?: Window; bInA?: Window } = {};
  const view = (from: TestPage, to: TestPage, source: () => Window | undefined) => ({
    postMessage(data: unknown, targetOrigin: string, ports: MessagePort[] = []) {
      if (targetOrigin !== to.location.origin) return;
      deliver(to, {
        data: structuredClone(data),
        ports,
        source: source(),
        origin: from.location.origin,
      });
    },
  });
  views.bInA = view(a, b, () => views.aInB) as unknown as Window;
  views.aInB = view(b, a, () => views.bInA) as unknown as Window;
  return views as { aInB: Window; bInA: Window };
}

function deliver(page: TestPage, message: object): void {
  setTimeout(() => page.dispatchEvent(Object.assign(new Event('message'), message)), 0);
}

/** Gives a page what the desktop application gives to the pages that it shows. Returns the ports' other ends. */
export function installDesktop(
  page: TestPage,
  answer: () => Promise<void> = async () => undefined,
) {
  const ports: MessagePort[] = [];
  const cancelled: string[] = [];
  const tell = (message: object, transfer: MessagePort[] = []): void =>
    deliver(page, {
      data: { type: STANDARD_WEB_GUEST_PORT, ...message },
      ports: transfer,
      source: page,
      origin: page.location.origin,
    });
  const control = Object.freeze({
    version: NATIVE_ENDPOINT_VERSION,
    async request() {
      await answer();
      const { port1, port2 } = new MessageChannel();
      ports.push(port1);
      tell({ role: 'business' }, [port2]);
    },
    cancel: (id: string) => void cancelled.push(id),
  });
  Object.defineProperty(page, NATIVE_ENDPOINT_PROPERTY, { value: control });
  return { ports, cancelled, revoke: () => tell({ role: 'container', revoked: true }) };
}
