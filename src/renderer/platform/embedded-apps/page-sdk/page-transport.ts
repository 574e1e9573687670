import type { Dispose } from '#shared/async/disposable.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { PortalAppTransport } from '../relay/portal-app-transport.ts';
import { publishDocumentInfo } from '../relay/document-info.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';
import { readNativeEndpoint, requestNativePort } from './native-endpoint.ts';
import { type parseConnectionOptions, selectPortalPolicy } from './options.ts';

export interface OpenedTransport {
  readonly transport: AppTransport;
  /** Set if the page has not taken the way through its portal. */
  readonly relayReason?: string;
  /** Ends what goes on beside the transport. */
  readonly dispose: Dispose;
}

/**
 * Finds the desktop application: directly if it shows this page, and through the portal if that frames this page. A page
 * in any other frame stays alone, because whoever frames it could otherwise call its tools in the user's name.
 */
export async function openPageTransport(
  page: Window,
  { portalOrigin, timeout, signal }: ReturnType<typeof parseConnectionOptions>,
  onRevoked: () => void,
): Promise<OpenedTransport> {
  const policy = selectPortalPolicy(page.document, portalOrigin);
  const isFramed = page.parent !== page;
  if (policy.type === 'relay' && isFramed) return openRelay(page, policy.portalOrigin);
  const endpoint = isFramed ? undefined : readNativeEndpoint(page);
  if (!endpoint) {
    throw appError('ConfigurationError', 'This page is not shown by the desktop application');
  }
  const options = { timeoutMs: timeout, ...(signal && { signal }), onRevoked };
  const { port, stopWatching } = await requestNativePort(page, endpoint, options);
  return {
    transport: new MessagePortTransport(port),
    ...(policy.type === 'relay' && { relayReason: 'not-framed' }),
    dispose: stopWatching,
  };
}

function openRelay(page: Window, portalOrigin: string): OpenedTransport {
  const portal = page.parent;
  let stopPublishing: Dispose | undefined;
  const transport = new PortalAppTransport({
    portal,
    portalOrigin,
    local: page,
    onConnected: (association) => {
      const peer = { local: page, portal, portalOrigin, association };
      stopPublishing = publishDocumentInfo(peer, page.document);
    },
  });
  return { transport, dispose: () => stopPublishing?.() };
}
