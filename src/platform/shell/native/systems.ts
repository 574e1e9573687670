import { linux } from './linux/system.ts';
import { macos } from './macos/system.ts';
import type { NativeSystem } from './system.ts';
import { windows } from './windows/system.ts';

const systems: Partial<Record<string, NativeSystem>> = { darwin: macos, win32: windows };

/** Returns what differs on the given platform. Other Unix systems have the desktops of Linux. */
export function nativeSystem(platform: string = process.platform): NativeSystem {
  return systems[platform] ?? linux;
}
