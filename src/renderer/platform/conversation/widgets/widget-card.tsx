import { useEffect, useEffectEvent, useRef, useState } from 'react';
import * as z from 'zod';
import { readOwnFont } from '#renderer/platform/design/fonts/own-font.ts';
import { isUserAction } from '#renderer/platform/embedded-apps/user-action.ts';
import { sanitizePrompt } from '#shared/market-bridge/prefill.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useSuggestText } from '../conversation/use-conversation.ts';
import { readWidget } from './read-widget.ts';

const maxHeight = 720;
const colours = ['ink', 'muted', 'line', 'accent', 'sunken'];

/** The widget's own scripts can post anything. */
const reportSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('height'), height: z.number().nonnegative() }),
  z.object({ type: z.literal('prompt'), text: z.string().trim().min(1).max(4000) }),
]);

/** Runs a widget in a frame without the bridge or the network. It can fill the message box, but never send. */
export function WidgetCard({ part }: { part: MessagePart }) {
  const suggestText = useSuggestText();
  const frame = useRef<HTMLIFrameElement>(null);
  const [height, setHeight] = useState(160);
  const widget = readWidget(part);

  const draw = async (): Promise<void> => {
    // Without the file, the frame uses a font of the system.
    const font = await readOwnFont().catch(() => undefined);
    const theme = readTheme(frame.current);
    const message = { html: widget?.html, data: widget?.data, theme, font, maxHeight };
    frame.current?.contentWindow?.postMessage(message, '*');
  };
  const redraw = useEffectEvent(draw);
  const receive = useEffectEvent((event: MessageEvent) => {
    if (event.source !== frame.current?.contentWindow) return;
    const report = reportSchema.safeParse(event.data).data;
    if (report?.type === 'height') setHeight(Math.min(maxHeight, report.height));
    if (report?.type === 'prompt' && isUserAction(event, frame.current))
      suggestText(sanitizePrompt(report.text));
  });
  useEffect(() => {
    const listening = new AbortController();
    addEventListener('message', (event) => receive(event), { signal: listening.signal });
    const themeChanges = new MutationObserver(() => void redraw());
    themeChanges.observe(document.documentElement, { attributes: true });
    return () => {
      listening.abort();
      themeChanges.disconnect();
    };
  }, []);

  if (!widget) return null;
  return (
    <figure className="my-2 rounded-card border border-line px-4 py-3">
      <figcaption className="mb-2 text-small text-muted">{widget.title}</figcaption>
      <iframe
        ref={frame}
        title={widget.title}
        src={window.shell?.toPageAddress('widget://frame/')}
        // The widget itself is in a stricter frame inside.
        sandbox="allow-scripts allow-same-origin"
        onLoad={() => void draw()}
        style={{ height }}
        className="w-full"
      />
    </figure>
  );
}

function readTheme(element: Element | null): Record<string, string> {
  const style = getComputedStyle(element ?? document.documentElement);
  const values = colours.map((name) => [`--${name}`, style.getPropertyValue(`--${name}`)] as const);
  return {
    ...Object.fromEntries(values),
    '--font': style.fontFamily,
    'color-scheme': style.colorScheme,
  };
}
