import { serveEnclosingPage } from './enclosing-page.ts';

const widgetPath = '/widget';

/** A widget is written by a model. It gets an opaque origin and may load nothing. */
const policy = [
  'sandbox allow-scripts',
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  "form-action 'none'",
].join('; ');

/** Draws the widget that the window posts, follows the theme, and reports its height. */
const page = `<!doctype html>
<meta charset="utf-8">
<style>
  html { overflow-y: hidden; }
  body { display: flow-root; margin: 0; font: 14px/1.5 var(--font, sans-serif); color: var(--ink); }
  svg, img { max-width: 100%; }
</style>
<body><script>{
  const post = (message) => parent.postMessage(message, '*');
  window.suggestPrompt = (text) => post({ type: 'prompt', text: String(text) });
  let isDrawn = false;
  addEventListener('message', ({ source, data: { html, data, theme, font, maxHeight } }) => {
    if (source !== parent) return;
    for (const [name, value] of Object.entries(theme)) {
      document.documentElement.style.setProperty(name, value);
    }
    if (isDrawn) return;
    isDrawn = true;
    font?.arrayBuffer().then((file) =>
      document.fonts.add(new FontFace('Inter', file, { weight: '100 900' })));
    window.widgetData = data;
    document.body.append(document.createRange().createContextualFragment(html));
    document.dispatchEvent(new Event('DOMContentLoaded', { bubbles: true }));
    dispatchEvent(new Event('load'));
    const root = document.documentElement;
    new ResizeObserver(() => {
      const horizontalBar = innerHeight - root.clientHeight;
      const height = document.body.scrollHeight + horizontalBar;
      // Until then the frame grows with its content. A scroll bar would narrow a drawing, and the frame would then be
      // too low for the drawing without it, so that it would stay.
      if (height > maxHeight) root.style.overflowY = 'auto';
      post({ type: 'height', height });
    }).observe(document.body);
  });
}</script></body>`;

export function serveWidgetFrame(request: Request): Response {
  if (new URL(request.url).pathname !== widgetPath) {
    return serveEnclosingPage(request, widgetPath, 'allow-scripts');
  }
  return new Response(page, {
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': policy,
      'x-dns-prefetch-control': 'off',
    },
  });
}
