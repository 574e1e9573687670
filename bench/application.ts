import { readFileSync } from 'node:fs';
import { Device } from '../e2e/device.ts';

/** Runs the work beside the built application, in which somebody has just signed in. */
export async function withApplication(work: (device: Device) => Promise<void>): Promise<void> {
  const device = new Device();
  try {
    await device.startServices();
    await device.startApplication();
    await device.signIn();
    await composer(device).waitFor();
    await work(device);
  } finally {
    await device.dispose();
  }
}

export function composer({ page }: Device) {
  return page.getByRole('textbox', { name: 'Message' });
}

/** Megabytes that the process has in memory. */
export function memoryOf(pid: number): number {
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
  return Number(kilobytes) / 1000;
}

export async function newTask({ page }: Device): Promise<void> {
  await page.getByRole('button', { name: 'New task' }).first().click();
}
