import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { Device } from '../e2e/device.ts';

/** Runs the work beside the built application, in which somebody has just signed in. */
export async function withApplication(work: (device: Device) => Promise<void>): Promise<void> {
  const device = new Device();
  try {
    await device.startServices();
    await start(device);
    await device.signIn();
    await composer(device).waitFor();
    await work(device);
  } finally {
    await device.dispose();
  }
}

export async function start(device: Device): Promise<void> {
  device.launch().stdout?.resume();
  await device.connect();
}

export async function quit({ application }: Device): Promise<void> {
  application!.kill('SIGTERM');
  await once(application!, 'exit');
}

export function composer({ page }: Device) {
  return page.getByRole('textbox', { name: 'Message' });
}

/** Megabytes that the process has in memory. */
export function memoryOf(pid: number): number {
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
  return Number(kilobytes) / 1000;
}
