import { chartEx } from '@silurus/ooxml/chart-ex';
import type { HyperlinkTarget } from '@silurus/ooxml/docx';
import { math } from '@silurus/ooxml/math';
import { threeD } from '@silurus/ooxml/three-d';
import { tiff } from '@silurus/ooxml/tiff';
import type { RenderRequest } from './renderer.ts';

const megabyte = 1024 * 1024;

/** The options that all three office formats share. */
export function officeOptions({ report, onScale, onError }: RenderRequest) {
  return {
    math,
    chartEx,
    threeD,
    tiff,
    resourceLimits: { maxArchiveEntryBytes: 128 * megabyte, maxTotalInflatedBytes: 256 * megabyte },
    zoomMin: 0.1,
    zoomMax: 4,
    findHighlightColors: { match: '#ffd54a66', active: '#ffd54a99' },
    onScaleChange: onScale,
    onError,
    onPartFailure: () => report({ type: 'notice', notice: 'partial' }),
    onHyperlinkClick: (target: HyperlinkTarget) => {
      if (target.kind === 'external') report({ type: 'link', url: target.url });
    },
  };
}

export const pagedOptions = {
  enableTextSelection: true,
  refitOnResize: false,
  background: 'transparent',
  pageShadow: '0 1px 4px #0003',
  gap: 16,
  paddingTop: 16,
  paddingBottom: 16,
  paddingLeft: 16,
  paddingRight: 16,
};

/** Reports macros, and returns a copy of the bytes for the library to take over. */
export function takeArchive({ bytes, report }: RenderRequest): ArrayBuffer {
  // An archive lists its members, uncompressed, at its end.
  const directory = new TextDecoder('latin1').decode(bytes.subarray(-256 * 1024));
  if (directory.includes('vbaProject.bin')) report({ type: 'notice', notice: 'scripts' });
  return bytes.slice().buffer;
}

/** Returns the element in which the library scrolls the pages. */
export function findScroller(container: HTMLElement): HTMLElement | undefined {
  return [...container.querySelectorAll('div')].find((element) =>
    /auto|scroll/.test(getComputedStyle(element).overflowY),
  );
}

/** Returns the start of a quote for the library's search, which does not match across paragraphs. */
export function toSearchText(quote: string): string {
  return quote.split('\n', 1)[0]!.slice(0, 200);
}
