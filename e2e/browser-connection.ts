import { once } from 'node:events';
import { type Browser, chromium, type ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

/** Connects to a browser's debugging address without compression and masks, which only cost CPU time on one computer. */
export async function connectToBrowser(address: string): Promise<Browser> {
  const socket = new WebSocket(address, { perMessageDeflate: false, generateMask: () => {} });
  await once(socket, 'open');
  const transport: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  // Each message gets a turn of the event loop, as the library's own connection gives it.
  socket.on('message', (data) => {
    setImmediate(() => transport.onmessage?.(JSON.parse((data as Buffer).toString()) as object));
  });
  // The end of the connection follows an error.
  socket.on('error', () => {});
  socket.on('close', () => transport.onclose?.());
  return chromium.connectOverCDP(transport, { timeout: 5000 });
}
