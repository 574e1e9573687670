import { t } from '#main/lib/desktop/language.ts';
import { MCP_APP_READY_MESSAGE } from '#shared/embedded-apps/mcp-app-frames.ts';

/** The host of an enclosing page lies below that of its page, so that the browser starts one process for both. */
const enclosingPrefix = 'frame.';

const policy = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'";

/**
 * Passes messages on, and reports that the page wanted to leave. It takes on the colour scheme that a message names,
 * because the browser paints a frame opaque when its document has another one than the page around it. The address can
 * name the first one. The views of connectors learn the scheme from their host context. The window also learns whether
 * the user has just used the page.
 */
const script = `{
  const question = document.querySelector('main');
  if (question && name === location.href) {
    question.replaceWith(question.querySelector('template').content);
  } else if (question) {
    parent.postMessage({ type: '${MCP_APP_READY_MESSAGE}' }, '*');
    question.querySelector('button').onclick = () => {
      name = location.href;
      // In a new document, the click does not count as one on the page.
      location.reload();
    };
  }
  const page = document.querySelector('iframe')?.contentWindow;
  document.documentElement.style.colorScheme = new URLSearchParams(location.search).get('theme');
  addEventListener('message', ({ source, data }) => {
    if (source === parent) {
      const { theme, params, result } = data;
      const scheme = theme?.['color-scheme'] ?? params?.theme ?? result?.hostContext?.theme;
      if (scheme) document.documentElement.style.colorScheme = scheme;
      page?.postMessage(data, '*');
    } else if (source === page) {
      parent.postMessage(data, { targetOrigin: '*', includeUserActivation: true });
    }
  });
  addEventListener('securitypolicyviolation', () =>
    parent.postMessage({ type: 'notice', notice: 'offline' }, '*'));
}`;

/**
 * Serves a page around an untrusted one. No policy of its own keeps a page from leaving for another address with what it
 * has read; only that of the page around it does. No policy at all keeps scripts from using WebRTC: the shell takes that
 * away in its own browser, and in any other one the user decides whether the page runs.
 */
export function serveEnclosingPage(request: Request, source: string, sandbox: string): Response {
  const frame = `<iframe src="${source}" sandbox="${sandbox}"></iframe>`;
  const question = `<main><p>${t('frame.scripts')}</p><button>${t('frame.scripts.run')}</button>
    <template>${frame}</template></main>`;
  // Only the shell's own browser reaches the pages without a port.
  const isOwnBrowser = !/:\d+$/.test(request.headers.get('host') ?? '');
  const page = `<!doctype html>
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<style>
  html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; }
  main { padding: 8px 12px; font: 14px/1.5 sans-serif; }
  p { margin: 0 0 8px; }
</style>
<body>${isOwnBrowser ? frame : question}<script>${script}</script></body>`;
  const [, host = "'self'"] = /^\/\/([^/]+)/.exec(source) ?? [];
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': `${policy}; frame-src ${host}`,
  };
  return new Response(page, { headers });
}

/** Returns the address of the page for a frame, which the page then cannot leave. */
export function toFrameAddress(address: string): string {
  return address.replace('://', `://${enclosingPrefix}`);
}

/** Answers a request for an address from `toFrameAddress`. Returns undefined for any other. */
export function serveFrameAddress(request: Request, sandbox: string): Response | undefined {
  const { host, pathname, search } = new URL(request.url);
  if (!host.startsWith(enclosingPrefix)) return undefined;
  const pageHost = (request.headers.get('host') ?? '').slice(enclosingPrefix.length);
  return serveEnclosingPage(request, `//${pageHost}${pathname}${search}`, sandbox);
}
