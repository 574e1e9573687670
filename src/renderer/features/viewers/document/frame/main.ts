import type { FrameCommand, FrameProblem, FrameReport } from '../frame-messages.ts';
import './frame.css';
import { quoteLimit, type RenderedDocument, type RenderRequest } from './renderer.ts';

// The entry of the document frame. It runs on an origin without the bridge and knows only the posted bytes.

const renderers = {
  docx: async () => (await import('./docx.ts')).renderDocx,
  xlsx: async () => (await import('./xlsx.ts')).renderXlsx,
  pptx: async () => (await import('./pptx.ts')).renderPptx,
  pdf: async () => (await import('./pdf.ts')).renderPdf,
};

let shown: { document: RenderedDocument; container: HTMLElement } | undefined;
let zoom: number | 'fit' | undefined;
let fittedScale: number | undefined;
let opening = Promise.resolve();
let lastOrder = 0;

function report(message: FrameReport): void {
  // Only the application may embed this page, which its response headers enforce.
  parent.postMessage(message, '*');
}

/** Renders the new version out of sight, and then puts it in place of the old one at the same position. */
async function open({ format, bytes }: Extract<FrameCommand, { type: 'open' }>): Promise<void> {
  const container = document.body.appendChild(document.createElement('div'));
  container.style.opacity = '0';
  const request: RenderRequest = {
    container,
    bytes,
    report,
    onScale: (scale) => container === shown?.container && followScale(scale),
    onError: (error) => report(describeLateError(error)),
  };
  const rendered = await (await renderers[format]())(request);
  const previous = shown;
  shown = { document: rendered, container };
  applyZoom(zoom ?? rendered.initialZoom);
  if (previous) await rendered.restorePosition(previous.document.savePosition());
  previous?.document.destroy();
  previous?.container.remove();
  container.style.opacity = '';
  report({ type: 'mark' });
  report({ type: 'shown' });
}

function applyZoom(next: number | 'fit'): void {
  if (!shown) return;
  shown.document.setZoom(next);
  const value = shown.document.getScale();
  zoom = next;
  fittedScale = value;
  report({ type: 'zoom', value, fitting: next === 'fit' });
}

/** Follows a zoom that the user has made with the wheel or by pinching. */
function followScale(value: number): void {
  queueMicrotask(() => {
    if (value === fittedScale || value !== shown?.document.getScale()) return;
    zoom = value;
    report({ type: 'zoom', value, fitting: false });
  });
}

function classify(error: unknown): FrameProblem {
  const { name, code } = Object(error) as { name?: string; code?: unknown };
  if (name === 'PasswordException' || /encrypt|password/.test(String(code))) return 'encrypted';
  if (code === 'legacy-binary-format') return 'oldFormat';
  return String(code).endsWith('-limit') ? 'tooComplex' : 'damaged';
}

/** Only an exceeded limit of the whole file is fatal. A picture or a page that fails leaves the rest readable. */
function describeLateError(error: unknown): FrameReport {
  const { code } = Object(error) as { code?: unknown };
  if (code === 'ooxml-resource-limit') return { type: 'failed', problem: 'tooComplex' };
  return { type: 'notice', notice: 'partial' };
}

function reportSelection(): void {
  const selection = getSelection();
  const node = selection?.anchorNode;
  if (!shown?.document.locate || !node) return;
  const text = shown.document.readSelection?.(selection.getRangeAt(0)) ?? selection.toString();
  const quote = text.trim().slice(0, quoteLimit);
  const target = { kind: 'text', referenceSpace: 'rendered-text', quote } as const;
  report({
    type: 'mark',
    target: quote ? { ...target, ...shown.document.locate(node) } : undefined,
  });
}

function obey(command: FrameCommand): void {
  if (command.type === 'zoom') applyZoom(command.zoom);
  else if (command.type === 'go-to') shown?.document.goTo?.(command.page);
  else if (command.type === 'reveal') void shown?.document.reveal(command.target);
  else {
    const order = ++lastOrder;
    opening = opening
      // A file that is saved again and again may change faster than it can be rendered.
      .then(() => (order === lastOrder ? open(command) : undefined))
      .catch((error: unknown) => report({ type: 'failed', problem: classify(error) }));
  }
}

addEventListener('message', ({ source, data }: MessageEvent<FrameCommand>) => {
  if (source === parent) obey(data);
});
addEventListener('resize', () => zoom === 'fit' && applyZoom('fit'));
document.addEventListener('selectionchange', reportSelection);
report({ type: 'ready' });
