import { readFile } from 'node:fs/promises';
import type { HardwareProbe, ProbeDeps } from './hardware-probe.ts';
import { selectMacAddress } from './mac-address.ts';

/** Creates the probe for Linux and HarmonyOS. On most systems only root can read the serial number. */
export function createLinuxProbe(
  { getNetworkInterfaces }: ProbeDeps,
  firmwareDirectory = '/sys/class/dmi/id',
): HardwareProbe {
  return {
    readSerialNumber: () => readFile(`${firmwareDirectory}/product_serial`, 'utf8'),
    readModel: () => readFile(`${firmwareDirectory}/product_name`, 'utf8'),
    async readMacAddress() {
      const interfaces = getNetworkInterfaces();
      const candidates = Object.entries(interfaces).map(([device, addresses]) => ({
        device,
        label: describeInterface(device),
        mac: addresses?.find(({ internal }) => !internal)?.mac ?? '',
      }));
      return selectMacAddress(candidates, interfaces);
    },
  };
}

function describeInterface(name: string): string {
  if (name.startsWith('wl')) return 'wireless';
  return /^e(?:n|th)/.test(name) ? 'ethernet' : name;
}
