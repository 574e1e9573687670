import { useEffect, useEffectEvent, type RefObject } from 'react';
import { frameReportSchema, type FrameReport } from './frame-messages.ts';

/** Calls `onReport` with each valid message from the frame. */
export function useFrameReports(
  frame: RefObject<HTMLIFrameElement | null>,
  onReport: (report: FrameReport) => void,
): void {
  const receive = useEffectEvent(({ source, data }: MessageEvent) => {
    if (!source || source !== frame.current?.contentWindow) return;
    const report = frameReportSchema.safeParse(data).data;
    if (report) onReport(report);
  });
  useEffect(() => {
    const listen = (event: MessageEvent): void => receive(event);
    window.addEventListener('message', listen);
    return () => window.removeEventListener('message', listen);
  }, []);
}
