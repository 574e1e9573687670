import type { PageTranslator } from '#shared/locale/page-texts.ts';

/** Says how long ago a device was seen. `timestamp` is in milliseconds. */
export function formatDeviceLastSeen(timestamp: number, t: PageTranslator): string {
  const texts = 'connections.mobileFlow.manageDevices';
  const minutes = Math.floor((Date.now() - timestamp) / 60_000);
  if (minutes < 1) return t(`${texts}.timeJustNow`);
  if (minutes < 60) return t(`${texts}.timeMinutes`, { count: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return t(`${texts}.timeHours`, { count: hours });
  return t(`${texts}.timeDays`, { count: Math.floor(hours / 24) });
}
