/** Names a server on this machine that stands in for Microsoft in tests. */
export const microsoftOriginVariable = 'NUVIKWORK_MICROSOFT_ORIGIN';

export type MicrosoftCloud = 'global' | 'china';

/** The addresses of a cloud's sign-in and of its data. */
export const clouds = {
  global: { login: 'https://login.microsoftonline.com', graph: 'https://graph.microsoft.com/v1.0' },
  china: {
    login: 'https://login.partner.microsoftonline.cn',
    graph: 'https://microsoftgraph.chinacloudapi.cn/v1.0',
  },
} as const satisfies Record<MicrosoftCloud, { login: string; graph: string }>;

/** Directs an address to the stand-in, if there is one. It serves the paths of all of Microsoft's hosts. */
export type AddressMap = (address: string) => string;

export function createAddressMap(standIn: string | undefined): AddressMap {
  if (!standIn) return (address) => address;
  const { origin, hostname } = new URL(standIn);
  // The worker sends the user's tokens there, so it must not be another machine.
  if (hostname !== '127.0.0.1' && hostname !== 'localhost') {
    throw new Error(`${microsoftOriginVariable} must name this machine`);
  }
  return (address) => {
    const { pathname, search } = new URL(address);
    return `${origin}${pathname}${search}`;
  };
}
