import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Device, exitCode } from './device.ts';

function createDevice(): { device: Device; environmentFile: string } {
  const device = new Device();
  onTestFinished(() => device.dispose());
  const directory = path.join(device.home, '.zevudazevud');
  mkdirSync(directory);
  return { device, environmentFile: path.join(directory, '.env') };
}

it('does not start with an unreadable .env file, and names the file', async () => {
  const { device, environmentFile } = createDevice();
  mkdirSync(environmentFile);
  expect(await exitCode(device.launch())).toBe(1);

  const logs = path.join(device.temporary, 'logs');
  device.keepLogs(logs);
  const output = readFileSync(path.join(logs, 'complaints.log'), 'utf8');
  expect(output).toContain('The application can’t read its settings file');
  expect(output).toContain(environmentFile);
});
