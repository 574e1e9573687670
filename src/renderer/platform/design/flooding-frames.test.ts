import { expect, test, vi } from 'vitest';
import { stopFloodingPort } from './flooding-frames.ts';

test('a page that floods the window is stopped, however slowly the window answers', () => {
  const location = { replace: vi.fn<(address: string) => void>() };
  const port = Object.assign(new EventTarget(), { close: vi.fn<() => void>() });
  stopFloodingPort(port as unknown as MessagePort, { parent: window, location } as never);
  // Nothing but messages is handled meanwhile, because all of them were sent at once.
  for (let sent = 0; sent < 2000; sent += 1) {
    const message = new MessageEvent('message');
    Object.defineProperty(message, 'timeStamp', { value: 2 * sent });
    port.dispatchEvent(message);
  }
  expect(port.close).toHaveBeenCalled();
  expect(location.replace).toHaveBeenCalledWith('about:blank');
});
