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

/** Returns false only for a public dotted IPv4 address. Anything else counts as private, so guards fail closed. */
export function isAddressPrivate(address: string): boolean {
  return !isIPv4(address) || getBlockList().check(address);
}

export function isPublicIPv4(address: string): boolean {
  return !isAddressPrivate(address);
}

/** Works like `isAddressPrivate`, but also takes host names, of which only "localhost" is private. */
export function isHostPrivate(host: string): boolean {
  const name = host.trim().toLowerCase().replace(/\.$/, '');
  return name === 'localhost' || (/^[\d.]+$/.test(name) && isAddressPrivate(name));
}

function getBlockList(): BlockList {
  if (!blockList) {
    blockList = new BlockList();
    for (const [network, prefix] of privateBlocks) blockList.addSubnet(network, prefix);
  }
  return blockList;
}
