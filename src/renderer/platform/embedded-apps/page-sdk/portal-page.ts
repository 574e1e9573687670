import type { Dispose } from '#shared/async/disposable.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { isExactOrigin } from '#shared/embedded-apps/protocol.ts';
import {
  admitStandardWebUi,
  type StandardWebPermission,
} from '#shared/standard-web/ui-configuration.ts';
import { subscribePortalDocumentInfo } from '../relay/document-info.ts';
import { PortalRelayClient, type RelayListener } from '../relay/portal-relay.ts';
import type { RelayAssociation } from '../relay/relay-messages.ts';
import { readNativeEndpoint, requestNativePort } from './native-endpoint.ts';

interface PortalOptions {
  frame: HTMLIFrameElement;
  /** The exact origin of the page in the frame. No other page gets a connection. */
  appOrigin: string;
  /** What the page in the frame may use: `{ permissions: { camera: {} } }`. */
  ui?: unknown;
  timeoutMs?: number;
}

const frameFeatures: Record<StandardWebPermission, string> = {
  clipboardWrite: 'clipboard-write',
  geolocation: 'geolocation',
  camera: 'camera',
  microphone: 'microphone',
};
const defaultTimeoutMs = 30_000;

/**
 * Lets a page that frames another one connect that with the desktop application. The tab then shows the title of the
 * framed page. Call it before the frame loads.
 */
export function createPortal({ frame, appOrigin, ui, timeoutMs }: PortalOptions): Dispose {
  const page = frame.ownerDocument.defaultView;
  const endpoint = page ? readNativeEndpoint(page) : undefined;
  if (!page || !frame.contentWindow || !isExactOrigin(appOrigin)) {
    throw appError('ConfigurationError', 'Expected a connected frame and an exact origin');
  }
  const permissions = Object.keys(admitStandardWebUi(ui)?.permissions ?? {});
  frame.allow = permissions
    .map((name) => `${frameFeatures[name as StandardWebPermission]} ${appOrigin}`)
    .join('; ');
  const app = frame.contentWindow;
  const isCurrent = (): boolean => frame.isConnected && frame.contentWindow === app;
  const portalOrigin = page.location.origin;
  const relay = new PortalRelayClient(
    { window: app, origin: appOrigin, portalOrigin, local: page },
    isCurrent,
  );
  let info: ReturnType<typeof subscribePortalDocumentInfo> | undefined;
  let stopWatching: Dispose | undefined;
  const followTitle = (association: Required<RelayAssociation>): void => {
    info?.close();
    info = subscribePortalDocumentInfo({
      local: page,
      portal: app,
      portalOrigin: appOrigin,
      association,
      isCurrent,
      onInfo: ({ title }) => {
        if (title) page.document.title = title;
      },
    });
    info.start();
  };
  const listener: RelayListener = {
    async openPort() {
      if (!endpoint) throw appError('ConfigurationError', 'The desktop application is missing');
      stopWatching?.();
      const opened = await requestNativePort(page, endpoint, {
        timeoutMs: timeoutMs ?? defaultTimeoutMs,
        onRevoked() {
          // The page in the frame learns that its connection has ended, and may open another one.
          relay.unbind(listener);
          relay.bind(listener);
        },
      });
      ({ stopWatching } = opened);
      return opened.port;
    },
    onConnected: followTitle,
  };
  relay.bind(listener);
  return () => {
    info?.close();
    stopWatching?.();
    relay.close();
  };
}
