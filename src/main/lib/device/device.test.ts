import { expect, it, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { normalizeDeviceSerial } from './device-serial.ts';
import { DeviceInspector } from './trusted-device-info.ts';

const online = [{ family: 'IPv4', internal: false, mac: '00:11:22:33:44:55' }];

function inspect(platform: string, answer: (file: string) => string | undefined) {
  const runProgram = vi.fn<RunProgram>(async (file) => {
    const stdout = answer(file);
    return {
      exitCode: stdout ? 0 : 1,
      stdout: stdout ?? '',
      stderr: '',
      timedOut: false,
      truncated: false,
    };
  });
  const inspector = new DeviceInspector({
    platform,
    runProgram,
    getNetworkInterfaces: () => ({ en0: online, en1: online }),
    getMachineId: () => 'machine',
    log: silentLogger,
  });
  return { inspector, runProgram };
}

it('accepts only serial numbers that can identify a device', () => {
  const useless = [
    'To Be Filled By O.E.M.',
    '0000000000',
    'FFFF-ffff',
    '  ',
    'N/A',
    'abcé',
    'a'.repeat(129),
    7,
  ];
  expect(useless.map(normalizeDeviceSerial).filter(Boolean)).toEqual([]);
  expect(normalizeDeviceSerial(' C02xk1ABJG5h\n')).toBe('C02xk1ABJG5h');
});

it('asks Windows once, prefers the connected adapter, and retries a failure only when forced', async () => {
  let output: string | undefined;
  const { inspector, runProgram } = inspect('win32', () => output);
  expect(await inspector.collect()).toMatchObject({
    client_device_id: 'machine',
    serial_number: '',
    mac_address: '',
  });
  const adapters = [
    { name: 'WLAN', description: 'Wi-Fi 6', permanentAddress: '001122000001' },
    { name: 'en0', description: null, permanentAddress: '02AABB000002' },
  ];
  output = `\uFEFFWARNING: slow\n${JSON.stringify({ serialNumber: ' S1 ', model: 'Desk', adapters })}`;
  expect((await inspector.collect()).model).toBe('');
  runProgram.mockClear();
  expect(await inspector.collect({ forceFreshHardwareSnapshot: true })).toMatchObject({
    serial_number: 'S1',
    model: 'Desk',
    mac_address: '02:aa:bb:00:00:02',
  });
  expect(runProgram).toHaveBeenCalledOnce();
});

it('reads a Mac, ignoring ports without a real address or interface', async () => {
  const port = (label: string, device: string, mac: string) =>
    `Hardware Port: ${label}\nDevice: ${device}\nEthernet Address: ${mac}\n\n`;
  const outputs: Record<string, string> = {
    '/usr/sbin/system_profiler':
      '{"SPHardwareDataType":[{"serial_number":"C02","machine_name":" "}]}',
    '/usr/sbin/sysctl': 'Mac14,2\n',
    '/usr/sbin/networksetup':
      port('Wi-Fi', 'en0', '00:00:00:00:00:00') +
      port('Wi-Fi', 'en9', 'a0:00:00:00:00:09') +
      port('Bridge', 'en1', 'a0:00:00:00:00:01'),
  };
  expect(await inspect('darwin', (file) => outputs[file]).inspector.collect()).toMatchObject({
    serial_number: 'C02',
    model: 'Mac14,2',
    mac_address: 'a0:00:00:00:00:01',
  });
});

it('takes the address from the interface table on Linux', async () => {
  const info = await inspect('linux', () => undefined).inspector.collect();
  expect(info.mac_address).toBe('00:11:22:33:44:55');
});
