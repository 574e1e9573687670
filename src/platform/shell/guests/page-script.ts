/** What the script reports from a site's page. */
export type GuestReport =
  | { type: 'title'; title: string; icon: string | null }
  /** The user has entered something since the document was loaded. */
  | { type: 'edited' }
  /** The document plays sound or a call. It is repeated while that goes on. */
  | { type: 'playing' }
  | { type: 'cursor'; cursor: string }
  | { type: 'caret'; x: number; y: number; height: number };

/**
 * Watches a site's document from a separate script world, which the site cannot reach. This function is serialised, so
 * it may reference nothing but its argument.
 */
function watchDocument(report: (message: string) => void): void {
  const watched: Document & { isWatched?: boolean } = document;
  if (watched.isWatched) return;
  watched.isWatched = true;
  const isTop = window.top === window;
  const tell = (message: GuestReport): void => report(JSON.stringify(message));

  const style = new CSSStyleSheet();
  // The list of a <select> is a window of its own, which pictures of the page would not show. And a blinking text cursor
  // would need new pictures for as long as a page is open.
  style.replaceSync(`
    select:not([multiple], [size]), ::picker(select) { appearance: base-select !important }
    :root { caret-animation: manual }
  `);
  document.adoptedStyleSheets.push(style);

  function isOverText(x: number, y: number): boolean {
    const place = document.caretPositionFromPoint(x, y);
    if (place?.offsetNode.nodeType !== Node.TEXT_NODE) return false;
    const range = document.createRange();
    range.selectNodeContents(place.offsetNode);
    return Array.from(range.getClientRects()).some(
      (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
    );
  }

  function tellEdited({ isTrusted }: Event): void {
    // Pages also dispatch this event themselves.
    if (!isTrusted) return;
    removeEventListener('input', tellEdited, true);
    tell({ type: 'edited' });
  }
  addEventListener('input', tellEdited, true);
  let playedAt = Number.NEGATIVE_INFINITY;
  function tellPlaying({ target }: Event): void {
    const isHeard = target instanceof HTMLMediaElement && !target.muted && target.volume > 0;
    if (!isHeard || performance.now() - playedAt < 1000) return;
    playedAt = performance.now();
    tell({ type: 'playing' });
  }
  addEventListener('timeupdate', tellPlaying, true);

  let cursor = '';
  let isWaiting = false;
  addEventListener(
    'pointermove',
    (event) => {
      if (isWaiting) return;
      isWaiting = true;
      const [element] = event.composedPath();
      requestAnimationFrame(() => {
        isWaiting = false;
        if (!(element instanceof Element)) return;
        const { cursor: wanted, userSelect } = getComputedStyle(element);
        // A picture of the site's own cannot leave the page, so the keyword after it counts.
        let next = wanted.split(',').at(-1)!.trim();
        if (next === 'auto') {
          const isText = userSelect !== 'none' && isOverText(event.clientX, event.clientY);
          next = isText ? 'text' : 'default';
        }
        if (next !== cursor) tell({ type: 'cursor', cursor: (cursor = next) });
      });
    },
    { capture: true, passive: true },
  );
  // The pointer may come back from another frame, which has set its own cursor.
  document.addEventListener('pointerleave', () => (cursor = ''));

  if (!isTop) return;

  function tellCaret(): void {
    const active = document.activeElement;
    const selection = getSelection();
    const isField = active instanceof HTMLInputElement || active instanceof HTMLTextAreaElement;
    const box =
      !isField && selection?.rangeCount
        ? selection.getRangeAt(0).getBoundingClientRect()
        : active?.getBoundingClientRect();
    if (box) tell({ type: 'caret', x: box.left, y: box.top, height: box.height });
  }
  addEventListener('focusin', tellCaret, true);
  addEventListener('input', tellCaret, true);

  let last = '';
  function tellTitle(): void {
    const link = document.querySelector<HTMLLinkElement>('link[rel~="icon" i][href]');
    const isSite = location.protocol === 'http:' || location.protocol === 'https:';
    const icon = link?.href ?? (isSite ? new URL('/favicon.ico', location.href).href : null);
    const message = { type: 'title' as const, title: document.title, icon };
    const text = JSON.stringify(message);
    if (text !== last) tell(message);
    last = text;
  }
  function watchTitle(): void {
    tellTitle();
    const changes = new MutationObserver(tellTitle);
    changes.observe(document.head ?? document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributeFilter: ['href'],
    });
  }
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', watchTitle);
  else watchTitle();
}

export const reportBinding = 'reportGuest';
export const reportWorld = 'guest-view';

/** Some compilers leave calls to `__name` in the source of a function. */
export const pageScript = String.raw`(() => {
const __name = (value) => value;
(${watchDocument})(globalThis.${reportBinding});
})();`;
