const policy = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  // Only pages that are served here.
  'frame-src http://*.localhost:*',
].join('; ');

/**
 * Passes messages on, and reports that the page wanted to leave. It takes on the colour scheme that a message names,
 * because the browser paints a frame opaque when its document has another one than the page around it.
 */
const script = `{
  const page = document.querySelector('iframe').contentWindow;
  addEventListener('message', ({ source, data }) => {
    if (source === parent) {
      document.documentElement.style.colorScheme = data.theme?.['color-scheme'] ?? '';
      page.postMessage(data, '*');
    } else if (source === page) parent.postMessage(data, '*');
  });
  addEventListener('securitypolicyviolation', () =>
    parent.postMessage({ type: 'notice', notice: 'offline' }, '*'));
}`;

/**
 * Serves a page around an untrusted one. No policy of its own keeps a page from leaving for another address with what it
 * has read; only that of the page around it does.
 */
export function serveEnclosingPage(source: string, sandbox: string): Response {
  const page = `<!doctype html>
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; }</style>
<body><iframe src="${source}" sandbox="${sandbox}"></iframe><script>${script}</script></body>`;
  return new Response(page, {
    headers: { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': policy },
  });
}
