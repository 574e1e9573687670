import { useEffect, useEffectEvent, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { DashboardContent } from '#shared/dashboards/content.ts';
import { DashboardContentView } from './content/dashboard-content.tsx';

/** The parts of a web page that needs no scripts and no other files. */
export interface PaperPage {
  head: string;
  body: string;
}

/** The window itself does not scroll, and its texts cannot be selected. */
const pageStyle = `
  html, body { height: auto !important; overflow: visible !important; user-select: text !important; }
  main { max-width: 60rem; margin: 0 auto; padding: 2rem 1.25rem; }
  section { break-inside: avoid; }
  section:has([role=table]) { break-inside: auto; }
  @page { margin: 12mm; }
  @media print { main { padding: 0; } * { print-color-adjust: exact; } }`;

interface PaperProps {
  name: string;
  content: DashboardContent;
  /** Leaves out the name and the rows that do not fit. */
  isCover?: boolean;
  onDrawn: (page: PaperPage) => void;
}

/** Draws a dashboard out of sight, with all rows of its tables, and hands over the finished page. */
export function Paper({ name, content, isCover = false, onDrawn }: PaperProps) {
  const frame = useRef<HTMLDivElement>(null);
  const finish = useEffectEvent(onDrawn);
  useEffect(() => {
    const drawn = content.blocks.filter(({ type }) => !/^(?:figures|table|text)$/.test(type));
    let request = requestAnimationFrame(function look() {
      const paper = frame.current!;
      if (paper.querySelectorAll('[data-chart] svg').length < drawn.length) {
        request = requestAnimationFrame(look);
        return;
      }
      finish(toPage(name, paper));
    });
    return () => cancelAnimationFrame(request);
  }, [name, content]);
  return createPortal(
    <div aria-hidden inert className="fixed top-0 -left-[200vw] w-[57.5rem]">
      <div ref={frame}>
        {!isCover && <h1 className="mb-3 text-heading font-medium">{name}</h1>}
        <DashboardContentView content={content} isComplete={!isCover} />
      </div>
    </div>,
    document.body,
  );
}

function toPage(name: string, { innerHTML }: HTMLElement): PaperPage {
  const rules = Array.from(document.styleSheets).flatMap((sheet) => Array.from(sheet.cssRules));
  const style = rules
    .filter((rule) => !(rule instanceof CSSFontFaceRule))
    .map(({ cssText }) => cssText)
    .join('\n');
  const title = document.createElement('title');
  title.textContent = name;
  // No text can end the element, because style sheets come from the build.
  const head = `${title.outerHTML}<style>${style}${pageStyle}</style>`;
  return { head, body: `<body><main>${innerHTML}</main></body>` };
}

let printed: HTMLIFrameElement | undefined;

/** Prints the page in the light theme, whatever the window has. */
export function printPaper({ head, body }: PaperPage): void {
  // The browser reads it until the user has closed the print dialog.
  printed?.remove();
  const frame = document.createElement('iframe');
  frame.sandbox.add('allow-same-origin', 'allow-modals');
  frame.style.cssText = 'position: fixed; inset: 0; visibility: hidden; pointer-events: none;';
  frame.srcdoc = `<!doctype html><html><head><meta charset="utf-8">${head}</head>${body}</html>`;
  frame.addEventListener('load', () => frame.contentWindow!.print());
  document.body.append(frame);
  printed = frame;
}

const coverSize = { width: 960, height: 600 };
const coverScale = 0.5;

/** Returns a small picture of the top of the page, as a PNG in Base64. */
export async function drawCover({ head, body }: PaperPage): Promise<string> {
  const { width, height } = coverSize;
  const page = new DOMParser().parseFromString(`<head>${head}</head>${body}`, 'text/html');
  const markup = new XMLSerializer().serializeToString(page.documentElement);
  const picture = new Image(width, height);
  picture.src = `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="${width}" height="${height}">${markup}</foreignObject></svg>`,
  )}`;
  await picture.decode();
  const canvas = document.createElement('canvas');
  canvas.width = width * coverScale;
  canvas.height = height * coverScale;
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png').replace(/^.*,/, '');
}
