import type { Dispose } from '#shared/async/disposable.ts';
import { DOCUMENT_INFO_NAMESPACE } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { readFlatRecord, type RelayAssociation } from './relay-messages.ts';
import { closePorts, type MessageTarget } from './relay-transport.ts';

export interface DocumentInfo {
  readonly title: string;
  /** The addresses of the document's icons. */
  readonly icons: readonly string[];
}

const subscriptionKeys = [
  'namespace',
  'version',
  'type',
  'attemptId',
  'relayNonce',
  'appNonce',
] as const;
const maxTitleLength = 256;
const maxIcons = 16;
const maxIconLength = 4096;

interface Peer {
  readonly local: MessageTarget;
  readonly portal: Window;
  readonly portalOrigin: string;
  readonly association: Required<RelayAssociation>;
}

interface Subscription extends Peer {
  readonly isCurrent: () => boolean;
  readonly onInfo: (info: DocumentInfo) => void;
}

/** Follows the title and the icons of the document at the other end of a relayed connection. */
export function subscribePortalDocumentInfo(options: Subscription): {
  start: () => void;
  close: Dispose;
} {
  const { local, portal, portalOrigin, association, isCurrent, onInfo } = options;
  let state: 'new' | 'open' | 'closed' = 'new';
  let lastSequence = -Infinity;
  const close = (): void => {
    if (state === 'open') local.removeEventListener('message', receive);
    state = 'closed';
  };
  const receive = (event: Event): void => {
    const { source, origin, data, ports } = event as MessageEvent<unknown>;
    if (source !== portal || origin !== portalOrigin) return;
    if (!isCurrent()) {
      close();
      return;
    }
    if (!isRecord(data) || data.namespace !== DOCUMENT_INFO_NAMESPACE) return;
    if (ports.length > 0) {
      closePorts(ports);
      return;
    }
    const snapshot = readSnapshot(data, association);
    if (!snapshot || snapshot.sequence <= lastSequence) return;
    lastSequence = snapshot.sequence;
    try {
      onInfo(snapshot.info);
    } catch {
      // A listener's fault does not end the subscription.
    }
  };
  return {
    start() {
      if (state !== 'new') return;
      state = 'open';
      local.addEventListener('message', receive);
      if (!isCurrent()) {
        close();
        return;
      }
      const request = { namespace: DOCUMENT_INFO_NAMESPACE, version: 1, type: 'subscribe' };
      try {
        portal.postMessage({ ...request, ...association }, portalOrigin);
      } catch {
        close();
      }
    },
    close,
  };
}

function readSnapshot(
  data: Record<string, unknown>,
  association: Required<RelayAssociation>,
): { sequence: number; info: DocumentInfo } | undefined {
  const { type, sequence, title, icons } = data;
  const isOwn = (['attemptId', 'relayNonce', 'appNonce'] as const).every(
    (name) => data[name] === association[name],
  );
  if (type !== 'snapshot' || !isOwn || typeof sequence !== 'number') return undefined;
  if (typeof title !== 'string' || !Array.isArray(icons)) return undefined;
  const addresses = (icons as unknown[])
    .slice(0, maxIcons)
    .filter((icon): icon is string => typeof icon === 'string' && icon.length <= maxIconLength);
  return { sequence, info: { title: title.slice(0, maxTitleLength), icons: addresses } };
}

/** Answers the subscription of the page at the other end, now and after each change. */
export function publishDocumentInfo(
  { local, portal, portalOrigin, association }: Peer,
  page: Document,
): Dispose {
  let sequence = 0;
  let observer: MutationObserver | undefined;
  const publish = (): void => {
    sequence += 1;
    const links = Array.from(page.head.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]'));
    const icons = links.map(({ href }) => href).filter(({ length }) => length <= maxIconLength);
    const info = { title: page.title, icons: icons.slice(0, maxIcons) };
    const header = { namespace: DOCUMENT_INFO_NAMESPACE, version: 1, type: 'snapshot', sequence };
    portal.postMessage({ ...header, ...association, ...info }, portalOrigin);
  };
  const receive = (event: Event): void => {
    const { source, origin, data } = event as MessageEvent<unknown>;
    if (source !== portal || origin !== portalOrigin || observer) return;
    const request = readFlatRecord(data, subscriptionKeys);
    const isSubscription =
      request?.namespace === DOCUMENT_INFO_NAMESPACE &&
      request.type === 'subscribe' &&
      request.relayNonce === association.relayNonce;
    if (!isSubscription) return;
    publish();
    observer = new MutationObserver(publish);
    observer.observe(page.head, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
  };
  local.addEventListener('message', receive);
  return () => {
    local.removeEventListener('message', receive);
    observer?.disconnect();
  };
}
