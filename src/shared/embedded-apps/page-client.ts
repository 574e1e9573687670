/** Sends a capability call to the page that embeds the document. */
export interface PageClientTransport {
  invoke(name: string, values: readonly unknown[]): Promise<unknown>;
  dispose(): void;
}

export interface PageClientCapability {
  /** Throws a `TypeError` for arguments that the capability does not take. */
  validate: (...values: unknown[]) => void;
}

/** Messages of the page client carry this namespace, so that no transport takes them for JSON-RPC. */
export const PAGE_CLIENT_NAMESPACE = 'nuvikwork/page-client';

/**
 * Adds the capabilities as functions to the document's `nuvikwork` object. A second installation replaces the first
 * one's transport. This function is serialised into documents and may reference nothing outside itself.
 */
export function installNuvikworkClient(
  global: Record<PropertyKey, unknown>,
  transport: PageClientTransport,
  capabilities: Record<string, PageClientCapability>,
): void {
  const key = Symbol.for('nuvikwork.client.transport');
  const existing = global.nuvikwork;
  const isUsable =
    (typeof existing === 'object' && existing !== null) || typeof existing === 'function';
  const client = (isUsable ? existing : {}) as Record<string, unknown>;
  for (const [name, { validate }] of Object.entries(capabilities)) {
    client[name] = (...values: unknown[]) => {
      validate(...values);
      const result = transport.invoke(name, values);
      // Documents often ignore the result, and their console should not show an unhandled rejection.
      result.catch(() => undefined);
      return result;
    };
  }
  const previous = global[key] as PageClientTransport | undefined;
  if (previous && previous !== transport) previous.dispose();
  Object.defineProperty(global, key, { value: transport, configurable: true, enumerable: false });
  global.nuvikwork = client;
}

/** Calls capabilities through the parent window. This function is serialised into documents too. */
export function createParentTransport(
  frame: Pick<Window, 'addEventListener' | 'removeEventListener'> & {
    parent: Pick<Window, 'postMessage'>;
  },
  namespace: string,
): PageClientTransport {
  type Pending = { resolve: (value: unknown) => void; reject: (error: Error) => void };
  const pending = new Map<number, Pending>();
  let lastId = 0;
  const receive = ({ source, data }: MessageEvent): void => {
    const answer = data as { namespace?: string; id?: number; error?: string; value?: unknown };
    if (source !== (frame.parent as unknown) || answer?.namespace !== namespace) return;
    const call = pending.get(answer.id ?? 0);
    pending.delete(answer.id ?? 0);
    if (answer.error === undefined) call?.resolve(answer.value);
    else call?.reject(new Error(answer.error));
  };
  frame.addEventListener('message', receive);
  return {
    invoke: (name, values) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        pending.set(lastId, { resolve, reject });
        frame.parent.postMessage({ namespace, id: lastId, name, arguments: values }, '*');
      }),
    dispose() {
      frame.removeEventListener('message', receive);
      for (const { reject } of pending.values()) reject(new Error('The client was replaced'));
      pending.clear();
    },
  };
}

/**
 * Asks the embedding page to open the document's links, which a frame cannot do by itself. This function is serialised
 * into documents too.
 */
export function installWindowOpenCompat(
  frame: Pick<Window, 'document' | 'open'> & {
    location: { readonly href: string };
    parent: Pick<Window, 'postMessage'>;
  },
  namespace: string,
): void {
  const openLink = (address: string): void => {
    const { href } = new URL(address, frame.document.baseURI);
    frame.parent.postMessage({ namespace, name: 'openLink', arguments: [href] }, '*');
  };
  frame.open = (address) => {
    if (address) openLink(String(address));
    return null;
  };
  frame.document.addEventListener('click', (event) => {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[href]');
    if (!link || event.defaultPrevented || !/^https?:$/.test(link.protocol)) return;
    // A link within the document only scrolls.
    if (link.href.split('#')[0] === frame.location.href.split('#')[0]) return;
    event.preventDefault();
    openLink(link.href);
  });
}

/** The parameters in a document's address that name the window's language and theme. */
export const PAGE_APPEARANCE_PARAMETERS = { language: 'lang', theme: 'theme' } as const;

/**
 * Gives the document the window's language and theme. A document that names its language keeps it, and one without
 * dark colours stays light. This function is serialised into documents too.
 */
export function followWindowAppearance(
  frame: Pick<Window, 'addEventListener' | 'document' | 'getComputedStyle'> & {
    location: { readonly search: string };
    parent: unknown;
  },
  names: typeof PAGE_APPEARANCE_PARAMETERS,
): void {
  const root = frame.document.documentElement;
  const parameters = new URLSearchParams(frame.location.search);
  root.lang ||= parameters.get(names.language) ?? '';
  let theme = parameters.get(names.theme);
  let hasBothThemes = false;
  const apply = (): void => {
    if (hasBothThemes && theme) root.style.colorScheme = theme;
  };
  frame.document.addEventListener('DOMContentLoaded', () => {
    const { colorScheme } = frame.getComputedStyle(root);
    hasBothThemes = colorScheme.includes('light') && colorScheme.includes('dark');
    apply();
  });
  frame.addEventListener('message', ({ source, data }: MessageEvent) => {
    const next = (data as { theme?: Record<string, unknown> } | null)?.theme?.['color-scheme'];
    if (source !== frame.parent || typeof next !== 'string') return;
    theme = next;
    apply();
  });
}
