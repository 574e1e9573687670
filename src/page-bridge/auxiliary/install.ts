import type { BridgeShell } from '../bridge.ts';
import { createEmbeddedAppBridge } from './embedded-app.ts';
import { createFlickoHostBridge } from './flicko-host.ts';
import { installNativeBrowserEndpoint } from './native-endpoint.ts';
import { createPremiumLoginPopupBridge } from './premium-login-popup.ts';

/** The documents that get a bridge although they are not the application's own. */
export type AuxiliaryPage =
  | 'embedded-app'
  | 'premium-login-popup'
  | 'web-container'
  | 'partner-canvas';

type Scope = Pick<Window, 'addEventListener' | 'document'> & { top: unknown };

/** Gives a document its one bridge. A frame inside it gets none, because the host would take it for the page. */
export function installAuxiliaryBridge(
  kind: AuxiliaryPage,
  shell: BridgeShell,
  scope: Scope = window,
): void {
  if (scope.top !== scope) return;
  const expose = (name: string, value: object): void => {
    Object.defineProperty(scope, name, { value, enumerable: true });
  };
  switch (kind) {
    case 'embedded-app':
      expose('nkBridge', createEmbeddedAppBridge(shell));
      return;
    case 'premium-login-popup':
      expose('premiumLoginPopup', createPremiumLoginPopupBridge(shell));
      return;
    case 'partner-canvas':
      expose('flickoHost', createFlickoHostBridge(shell));
      return;
    case 'web-container':
      installNativeBrowserEndpoint({ expose, shell, page: scope, document: scope.document });
  }
}
