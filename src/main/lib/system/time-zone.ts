import { unwatchFile, watchFile } from 'node:fs';
import type { Dispose } from '#shared/async/disposable.ts';

/** Describes the system's zone on Linux and macOS. */
const zoneFile = '/etc/localtime';
const checkIntervalMs = 30_000;

/**
 * Keeps local times right when the system changes its time zone, as on a journey. Node reads the zone at its start,
 * and again only when this variable is assigned or deleted.
 */
export function followTimeZone(): Dispose {
  // The user has chosen a zone for this application alone.
  if (process.env.TZ) return () => {};
  const readZone = (): void => {
    delete process.env.TZ;
  };
  if (process.platform === 'win32') {
    const timer = setInterval(readZone, checkIntervalMs).unref();
    return () => clearInterval(timer);
  }
  watchFile(zoneFile, { interval: checkIntervalMs, persistent: false }, readZone);
  return () => unwatchFile(zoneFile, readZone);
}
