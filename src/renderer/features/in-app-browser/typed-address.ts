const localServer = /^(?:(?:[\w-]+\.)*localhost|127(?:\.\d+){3}|\[::1\])(?=[:/?#]|$)/i;
const hostWithPort = /^[\w-]+(?:\.[\w-]+)*:\d/;

/** Completes what people type into the address field without a scheme, such as "localhost:3000". */
export function completeTypedAddress(typed: string): string {
  const text = typed.trim();
  if (localServer.test(text)) return `http://${text}`;
  return hostWithPort.test(text) ? `https://${text}` : text;
}
