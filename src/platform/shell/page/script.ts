import { Emitter } from '#shared/async/emitter.ts';
import { startBridge } from './bridge.ts';
import { createCodec } from './codec.ts';
import { openAddress, readClipboard, showNotice, writeClipboard } from './desktop-tools.ts';
import { createDialogKit } from './dialog-kit.ts';
import { chooseFiles } from './file-dialog.ts';
import { showMessage } from './message-dialog.ts';
import { createSchemeAddresses } from './scheme-addresses.ts';

/**
 * Returns the script that defines a page's `shell`. It is assembled from function sources, so it needs no build
 * step. Some compilers leave calls to `__name` in those sources.
 */
export function bridgeScript(): string {
  return String.raw`(() => {
const __name = (value) => value;
const showMessage = ${showMessage};
const kit = (${createDialogKit})();
(${startBridge})({
  createCodec: ${createCodec},
  createSchemeAddresses: ${createSchemeAddresses},
  Emitter: ${Emitter},
  tools: {
    showMessage: (shell, request) => showMessage(kit, request),
    chooseFiles: (shell, request) => (${chooseFiles})(kit, { shell, showMessage }, request),
    showNotice: ${showNotice},
    openAddress: (shell, request) =>
      (${openAddress})((question) => showMessage(kit, question), request),
    readClipboard: ${readClipboard},
    writeClipboard: (shell, content) => (${writeClipboard})(content),
  },
});
})();`;
}
