import * as z from 'zod';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { HardwareProbe, ProbeDeps } from './hardware-probe.ts';
import { selectMacAddress } from './mac-address.ts';

interface HardwarePort {
  port: string;
  device: string;
  mac: string;
}

const commandTimeoutMs = 10_000;

const profilerSchema = z.object({
  SPHardwareDataType: z.array(
    z.object({ serial_number: z.string().optional(), machine_name: z.string().optional() }),
  ),
});
type Overview = z.infer<typeof profilerSchema>['SPHardwareDataType'][number];

export class DarwinHardwareProbe implements HardwareProbe {
  readonly #deps: ProbeDeps;
  readonly #overviews = new SingleFlight<'overview', Overview>();

  constructor(deps: ProbeDeps) {
    this.#deps = deps;
  }

  async readSerialNumber(): Promise<string> {
    return (await this.#readOverview()).serial_number ?? '';
  }

  async readModel(): Promise<string> {
    const name = (await this.#readOverview()).machine_name?.trim();
    return name || this.#run('/usr/sbin/sysctl', ['-n', 'hw.model']);
  }

  readMacAddress(): Promise<string> {
    return this.getDarwinHardwareMac();
  }

  /** Returns the address of the primary hardware port, or the empty text. */
  async getDarwinHardwareMac(): Promise<string> {
    try {
      const listing = await this.#run('/usr/sbin/networksetup', ['-listallhardwareports']);
      const interfaces = this.#deps.getNetworkInterfaces();
      const candidates = parseDarwinHardwarePorts(listing)
        .filter(({ device }) => interfaces[device]?.some(({ internal }) => !internal))
        .map(({ port, device, mac }) => ({ label: port, device, mac }));
      return selectMacAddress(candidates, interfaces);
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#deps.log.debug('Failed to collect hardware MAC via networksetup', data);
      return '';
    }
  }

  #readOverview(): Promise<Overview> {
    return this.#overviews.run('overview', async () => {
      const text = await this.#run('/usr/sbin/system_profiler', ['SPHardwareDataType', '-json']);
      return profilerSchema.parse(JSON.parse(text)).SPHardwareDataType[0] ?? {};
    });
  }

  #run(file: string, args: string[]): Promise<string> {
    return readProgramOutput(this.#deps.runProgram, file, args, { timeout: commandTimeoutMs });
  }
}

/** Returns the ports of the network setup listing that have a label, a device and an address. */
function parseDarwinHardwarePorts(text: string): HardwarePort[] {
  return text.split(/^(?=Hardware Port:)/m).flatMap((block) => {
    const read = (name: string) => new RegExp(`^${name}:(.*)`, 'm').exec(block)?.[1]?.trim();
    const [port, device, mac] = ['Hardware Port', 'Device', 'Ethernet Address'].map(read);
    return port && device && mac ? [{ port, device, mac }] : [];
  });
}
