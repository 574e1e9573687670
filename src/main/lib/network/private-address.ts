import { BlockList, isIPv4 } from 'node:net';

const privateBlocks = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
] as const;

let blockList: BlockList | undefined;

/**
 * Whether the host is "localhost" or a private or reserved IPv4 address. Digits and dots that make no
 * address count as one; names do not.
 */
export function isAddressPrivate(host: string): boolean {
  const name = host.trim().toLowerCase().replace(/\.$/, '');
  if (name === 'localhost') return true;
  if (!/^[\d.]+$/.test(name)) return false;
  return !isIPv4(name) || getBlockList().check(name);
}

/** Whether the host can only be this machine. */
export function isLoopbackHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$|\.$/g, '');
  if (name === 'localhost' || name.endsWith('.localhost') || name === '::1') return true;
  return isIPv4(name) && name.startsWith('127.');
}

function getBlockList(): BlockList {
  if (!blockList) {
    blockList = new BlockList();
    for (const [network, prefix] of privateBlocks) blockList.addSubnet(network, prefix);
  }
  return blockList;
}
