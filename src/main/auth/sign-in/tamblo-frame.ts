export interface TambloLoopbackPage {
  /** Allows the page's scripts and style under its content security policy. */
  nonce: string;
  frameScriptUrl: string;
  messengerOrigin: string;
  callbackPath: string;
  parameters: { client_id: string; redirect_uri: string; state: string; [name: string]: string };
}

/** Renders the page that shows the messenger's QR code and reports the scan to the loopback server. */
export function renderTambloLoopbackFrame(page: TambloLoopbackPage): string {
  const { nonce, frameScriptUrl, messengerOrigin, callbackPath, parameters } = page;
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8" />
<meta name="referrer" content="no-referrer" />
<style nonce="${nonce}">html, body, #qr { margin: 0; width: 100%; height: 100%; overflow: hidden; }</style>
</head>
<body>
<div id="qr"></div>
<script nonce="${nonce}" src="${new URL(frameScriptUrl).href}"></script>
<script nonce="${nonce}">
const parameters = ${toScriptJson(parameters)};
const show = (text) => { document.body.textContent = text; };
window.addEventListener('message', (event) => {
  const frame = document.querySelector('#qr iframe');
  const isTrusted = event.origin === ${toScriptJson(messengerOrigin)} && event.source === frame?.contentWindow;
  if (!isTrusted) event.stopImmediatePropagation();
}, true);
window.TambloFrameLogin(
  { id: 'qr', width: window.innerWidth, height: window.innerHeight },
  parameters,
  ({ authCode, state }) => {
    const query = new URLSearchParams({
      authCode: decodeURIComponent(authCode),
      state: state ? decodeURIComponent(state) : parameters.state,
    });
    return fetch(${toScriptJson(callbackPath)} + '?' + query).then((response) => response.text()).then(show, show);
  },
  show,
);
</script>
</body>
</html>`;
}

/** Escapes "<", so that no value can end the script element. */
function toScriptJson(value: unknown): string {
  return JSON.stringify(value).replaceAll('<', '\\u003c');
}
