import type { InterfaceTable } from './hardware-probe.ts';

export interface MacCandidate {
  /** The adapter's name in the interface table. */
  device: string;
  label: string;
  mac: string;
}

/** Returns the address of the adapter most likely to be the primary one. The first of equals wins. */
export function selectMacAddress(candidates: MacCandidate[], interfaces: InterfaceTable): string {
  const score = (candidate: MacCandidate): number => scoreMacCandidate(candidate, interfaces);
  const ranked = candidates
    .filter(({ mac }) => !/^[0:-]*$/.test(mac))
    .sort((a, b) => score(b) - score(a));
  return ranked[0]?.mac ?? '';
}

function scoreMacCandidate({ device, label, mac }: MacCandidate, table: InterfaceTable): number {
  const isOnline = table[device]?.some(({ family, internal }) => family === 'IPv4' && !internal);
  // Virtual and randomised addresses have the locally-administered bit set.
  const isGlobal = (Number.parseInt(mac.slice(0, 2), 16) & 0b10) === 0;
  return (isOnline ? 10 : 0) + 3 * rankKind(label) + (isGlobal ? 1 : 0);
}

function rankKind(label: string): number {
  if (/wi-?fi|wireless|airport/i.test(label)) return 2;
  return /ethernet/i.test(label) ? 1 : 0;
}
