import { relativeTimeUnit } from '#renderer/platform/locale/relative-time.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';

const texts = {
  now: 'connections.mobileFlow.manageDevices.timeJustNow',
  minutes: 'connections.mobileFlow.manageDevices.timeMinutes',
  hours: 'connections.mobileFlow.manageDevices.timeHours',
  yesterday: 'connections.mobileFlow.manageDevices.timeDays',
  days: 'connections.mobileFlow.manageDevices.timeDays',
} as const;

/** Says how long ago a device was seen. `timestamp` is in milliseconds. */
export function formatDeviceLastSeen(timestamp: number, t: PageTranslator): string {
  const { unit, value } = relativeTimeUnit(new Date(timestamp));
  return t(texts[unit], { count: value });
}
