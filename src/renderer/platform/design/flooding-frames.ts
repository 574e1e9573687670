import { t } from '../locale/t.ts';
import { toast } from './toast.tsx';

/** A page that follows the pointer posts about a hundred. */
const maxMessagesPerSecond = 2000;

const counts = new Map<MessageEventSource | null, number>();

/**
 * Unloads the page in a frame that posts more messages than the window can answer. The user's clicks would wait behind
 * them, also after a restart, which shows the same page again. Call it before anybody listens to messages.
 */
export function stopFloodingFrames(): void {
  window.addEventListener('message', (event) => {
    if (event.source !== window) stopFlood(event, event.source);
  });
}

/** Does the same for a port whose other end the page in the frame gets. Call it before anybody listens to the port. */
export function stopFloodingPort(port: MessagePort, frame: MessageEventSource): void {
  port.addEventListener('message', (event) => {
    // Closing the port drops the messages that are still on their way.
    if (stopFlood(event, frame)) port.close();
  });
}

/** Returns whether the page had to be stopped. */
function stopFlood(event: MessageEvent, source: MessageEventSource | null): boolean {
  // The timer waits behind the messages of its second, so they count even if the window needs minutes for them.
  if (counts.size === 0) setTimeout(() => counts.clear(), 1000);
  const count = (counts.get(source) ?? 0) + 1;
  counts.set(source, count);
  if (count < maxMessagesPerSecond) return false;
  // Those that are still on their way would take long too.
  event.stopImmediatePropagation();
  if (count > maxMessagesPerSecond || !source) return true;
  let frame = source as Window;
  while (frame.parent !== window && frame.parent !== frame) frame = frame.parent as Window;
  frame.location.replace('about:blank');
  toast.error(t('design.pageStopped'));
  return true;
}
