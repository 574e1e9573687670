import {
  createParentTransport,
  installNuvikworkClient,
  installWindowOpenCompat,
  PAGE_CLIENT_NAMESPACE,
} from '#shared/embedded-apps/page-client.ts';

const namespace = JSON.stringify(PAGE_CLIENT_NAMESPACE);

/** Adds the scripts that every view gets. They run before the view's own. */
export function injectMcpAppScripts(html: string): string {
  return injectAppWindowOpenCompat(injectNuvikworkClientScript(html));
}

/** Gives the document the global `nuvikwork`, whose functions the embedding page carries out. */
export function injectNuvikworkClientScript(html: string): string {
  const script = `{
  const openLinkInSidebar = {
    validate(url) {
      if (typeof url !== 'string' || url.trim() === '') throw new TypeError('Sidebar link URL is required');
    },
  };
  const transport = (${String(createParentTransport)})(window, ${namespace});
  (${String(installNuvikworkClient)})(window, transport, { openLinkInSidebar });
}`;
  return injectHtmlBootstrapScript(html, 'data-nuvikwork-mcp-app-client', script);
}

/** Lets the embedding page open the document's links. */
export function injectAppWindowOpenCompat(html: string): string {
  const script = `(${String(installWindowOpenCompat)})(window, ${namespace});`;
  return injectHtmlBootstrapScript(html, 'data-nuvikwork-window-open-compat', script);
}

// The lookahead takes each comment as a whole. Otherwise a document with many comments and no doctype would be tried
// with every way to divide them, which takes forever.
const upToDoctype = /^\uFEFF?\s*(?:(?=(<!--[^]*?-->\s*))\1)*<!doctype[^>]*>|^/i;

/** The script goes after the doctype; before it, the document would render in quirks mode. */
function injectHtmlBootstrapScript(html: string, attribute: string, script: string): string {
  const element = `<script ${attribute}>${script.replaceAll('</', '<\\/')}</script>`;
  return html.replace(upToDoctype, (start) => start + element);
}
