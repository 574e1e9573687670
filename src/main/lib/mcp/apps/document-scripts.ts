import {
  createParentTransport,
  followWindowAppearance,
  installNuvikworkClient,
  installWindowOpenCompat,
  PAGE_APPEARANCE_PARAMETERS,
  PAGE_CLIENT_NAMESPACE,
} from '#shared/embedded-apps/page-client.ts';

const namespace = JSON.stringify(PAGE_CLIENT_NAMESPACE);

/** Adds the scripts that every view gets. They run before the view's own. */
export function injectMcpAppScripts(html: string): string {
  const names = JSON.stringify(PAGE_APPEARANCE_PARAMETERS);
  const script = `(${String(followWindowAppearance)})(window, ${names});`;
  const document = injectHtmlBootstrapScript(html, 'data-nuvikwork-appearance', script);
  return injectAppWindowOpenCompat(injectNuvikworkClientScript(document));
}

/** Gives the document the global `nuvikwork`, whose functions the embedding page carries out. */
export function injectNuvikworkClientScript(html: string): string {
  const script = `{
  const openLinkInSidebar = {
    validate(url) {
      if (typeof url !== 'string' || url.trim() === '') throw new TypeError('Sidebar link URL is required');
    },
  };
  const sendAppMessage = {
    validate(type) {
      if (typeof type !== 'string' || type === '') throw new TypeError('A message needs a type');
    },
  };
  const transport = (${String(createParentTransport)})(window, ${namespace});
  (${String(installNuvikworkClient)})(window, transport, { openLinkInSidebar, sendAppMessage });
}`;
  return injectHtmlBootstrapScript(html, 'data-nuvikwork-mcp-app-client', script);
}

/** Lets the embedding page open the document's links. */
export function injectAppWindowOpenCompat(html: string): string {
  const script = `(${String(installWindowOpenCompat)})(window, ${namespace});`;
  return injectHtmlBootstrapScript(html, 'data-nuvikwork-window-open-compat', script);
}

/** Adds a script that runs before the document's own. The attribute tells it apart from those. */
export function injectHtmlBootstrapScript(html: string, attribute: string, script: string): string {
  return insertIntoHead(html, `<script ${attribute}>${script.replaceAll('</', '<\\/')}</script>`);
}

// The lookahead takes each comment as a whole. Otherwise a document with many comments would be tried with every way to
// divide them, which takes forever.
const leadingPart = new RegExp(
  [
    String.raw`^\uFEFF?\s*(?:(?=(<!--[^]*?-->|<!doctype[^>]*>))\1\s*)*`,
    String.raw`(?:<html(?:\s(?:[^>"']|"[^"]*"|'[^']*')*)?>\s*)?`,
    String.raw`(?:<head(?:\s(?:[^>"']|"[^"]*"|'[^']*')*)?>)?`,
  ].join(''),
  'i',
);

/**
 * Makes an element the first child of the document's head, or its first content if it has no head. Before the doctype, it
 * would make the document render in quirks mode.
 */
export function insertIntoHead(html: string, element: string): string {
  return html.replace(leadingPart, (start) => start + element);
}
