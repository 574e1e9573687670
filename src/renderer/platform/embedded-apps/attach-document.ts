import type { Dispose } from '#shared/async/disposable.ts';

/** A document that has announced itself to its host. */
export interface DocumentRegistration {
  readonly origin: string;
  /** Tells the document from an earlier one at the same place. */
  readonly documentNonce: string;
}

interface Bridge {
  /** Calls the listener when the bridge closes, until the returned function is called. */
  onClosing(listener: () => void): Dispose;
}

/** The host's place for documents, of which it connects one at a time. */
export interface DocumentEndpoint<Host extends Bridge> {
  readonly isActive: () => boolean;
  registration: DocumentRegistration | undefined;
  attachment: { readonly bridge: Host; readonly stopListening: Dispose } | undefined;
  /** The only origin that gets a connection, unless `isAppOriginAllowed` decides. */
  readonly appOrigin?: string;
  readonly isAppOriginAllowed?: (origin: string) => boolean;
  readonly createBridge: (origin: string) => Host;
  /** Connects the bridge with the document. `isCurrent` holds as long as both belong together. */
  readonly connect: (
    bridge: Host,
    document: DocumentRegistration & { isCurrent: () => boolean },
  ) => void;
  readonly onDetached: (bridge: Host) => void;
}

/** Connects the registered document, if it may have a connection. Returns whether it is connected now. */
export function attachRegisteredDocument<Host extends Bridge>(
  endpoint: DocumentEndpoint<Host>,
): boolean {
  const { registration } = endpoint;
  if (!registration || endpoint.attachment || !endpoint.isActive()) return false;
  if (!isAllowed(endpoint, registration.origin)) return false;
  const bridge = endpoint.createBridge(registration.origin);
  const isAttached = (): boolean => endpoint.attachment?.bridge === bridge;
  const stopListening = bridge.onClosing(() => {
    if (!isAttached()) return;
    endpoint.attachment = undefined;
    stopListening();
    endpoint.onDetached(bridge);
  });
  endpoint.attachment = { bridge, stopListening };
  const isCurrent = (): boolean =>
    endpoint.isActive() && endpoint.registration === registration && isAttached();
  endpoint.connect(bridge, { ...registration, isCurrent });
  return true;
}

function isAllowed<Host extends Bridge>(
  { appOrigin, isAppOriginAllowed }: DocumentEndpoint<Host>,
  origin: string,
): boolean {
  if (!isAppOriginAllowed) return origin === appOrigin;
  try {
    return isAppOriginAllowed(origin) === true;
  } catch {
    return false;
  }
}
