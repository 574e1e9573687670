import type { AnnotationTarget } from '#renderer/platform/annotations/reference.ts';
import type { FrameReport } from '../frame-messages.ts';

/** Equals `maxQuoteLength`. Importing that would bring the window's libraries into the frame. */
export const quoteLimit = 4000;

export interface RenderRequest {
  container: HTMLElement;
  bytes: Uint8Array<ArrayBuffer>;
  report: (report: FrameReport) => void;
  onScale: (scale: number) => void;
  /** Reports a failure that happens after the document has been shown. */
  onError: (error: unknown) => void;
}

export interface RenderedDocument {
  /** The zoom that the format opens with. */
  initialZoom: number | 'fit';
  getScale(): number;
  setZoom(zoom: number | 'fit'): void;
  goTo?(page: number): void;
  reveal(target: AnnotationTarget): void | Promise<void>;
  /** Returns the position in the document, in a form that its next version can restore. */
  savePosition(): Position;
  restorePosition(position: Position): void | Promise<void>;
  /** Returns the selected text, for formats in which the browser's own reading of it is wrong. */
  readSelection?(range: Range): string;
  /** Returns the page or slide that a node of the text lies on. */
  locate?(node: Node): { page?: number; slide?: number };
  destroy(): void;
}

export interface Position {
  x: number;
  y: number;
  sheet?: string;
}

/** Keeps the position of a document that scrolls in an element. */
export function scrollPosition(scroller: () => Element | undefined) {
  return {
    savePosition: (): Position => ({
      x: scroller()?.scrollLeft ?? 0,
      y: scroller()?.scrollTop ?? 0,
    }),
    restorePosition: ({ x, y }: Position): void => scroller()?.scrollTo(x, y),
  };
}
