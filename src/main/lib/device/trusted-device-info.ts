import os from 'node:os';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { DarwinHardwareProbe } from './darwin-hardware.ts';
import { normalizeDeviceSerial } from './device-serial.ts';
import type { CollectionOptions, HardwareProbe, ProbeDeps } from './hardware-probe.ts';
import { createLinuxProbe } from './linux-hardware.ts';
import { WindowsHardwareProbe } from './windows-hardware.ts';

/** Describes this computer to the account services. An unavailable value is the empty text. */
export interface TrustedDeviceInfo {
  client_device_id: string;
  serial_number: string;
  mac_address: string;
  operating_system: string;
  model: string;
  device_name: string;
  login_username: string;
}

interface DeviceInspectorDeps extends ProbeDeps {
  platform: string;
  getMachineId: () => string;
}

const systemNames: Record<string, string> = {
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
  openharmony: 'HarmonyOS',
};

/** Collects the device's description. No method throws. */
export class DeviceInspector {
  readonly #deps: DeviceInspectorDeps;
  readonly #log: CategoryLogger;
  readonly #probe: HardwareProbe;

  constructor(deps: DeviceInspectorDeps) {
    this.#deps = deps;
    this.#log = deps.log;
    this.#probe = createProbe(deps);
  }

  async collect(options: CollectionOptions = {}): Promise<TrustedDeviceInfo> {
    const [serialNumber, model, macAddress] = await Promise.all([
      this.getSerialNumber(options),
      this.getModel(options),
      this.#read('MAC address', () => this.#probe.readMacAddress(options)),
    ]);
    const { platform } = this.#deps;
    const info = {
      client_device_id: await this.#read('machine id', this.#deps.getMachineId),
      serial_number: serialNumber,
      mac_address: macAddress,
      operating_system: `${systemNames[platform] ?? platform} ${os.release()}`,
      model,
      device_name: await this.#read('device name', os.hostname),
      login_username: await this.#read('user name', () => os.userInfo().username),
    };
    const hasModel = model !== '';
    this.#log.debug('Collected trusted device info', {
      hasSerialNumber: serialNumber !== '',
      hasModel,
      hasMacAddress: macAddress !== '',
    });
    if (options.forceFreshHardwareSnapshot && !serialNumber && !macAddress) {
      this.#log.warn('Trusted device info has no hardware identifier after forced recollection', {
        hasModel,
        hasClientDeviceId: info.client_device_id !== '',
      });
    }
    return info;
  }

  async getSerialNumber(options: CollectionOptions): Promise<string> {
    const serial = await this.#read('serial number', () => this.#probe.readSerialNumber(options));
    return normalizeDeviceSerial(serial) ?? '';
  }

  getModel(options: CollectionOptions): Promise<string> {
    return this.#read('device model', () => this.#probe.readModel(options));
  }

  async #read(what: string, read: () => string | Promise<string>): Promise<string> {
    try {
      return (await read()).trim();
    } catch (error) {
      this.#log.debug(`Failed to collect ${what}`, { error: errorMessage(error) });
      return '';
    }
  }
}

function createProbe(deps: DeviceInspectorDeps): HardwareProbe {
  if (deps.platform === 'darwin') return new DarwinHardwareProbe(deps);
  return deps.platform === 'win32' ? new WindowsHardwareProbe(deps) : createLinuxProbe(deps);
}

let inspector: DeviceInspector | undefined;

/** Returns the description of this computer. Never fails. */
export function collectTrustedDeviceInfo(options?: CollectionOptions): Promise<TrustedDeviceInfo> {
  inspector ??= new DeviceInspector({
    platform: process.platform,
    runProgram,
    getNetworkInterfaces: os.networkInterfaces,
    getMachineId,
    log: createCategoryLogger('DeviceInfo'),
  });
  return inspector.collect(options);
}
