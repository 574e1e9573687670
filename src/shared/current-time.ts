/** Returns this computer's date, time and time zone, such as "Friday 1 May 2026 at 14:05 GMT+02:00 (Europe/Berlin)". */
export function describeNow(now = new Date()): string {
  const format = new Intl.DateTimeFormat('en-GB', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    timeZoneName: 'longOffset',
  });
  return `${format.format(now)} (${format.resolvedOptions().timeZone})`;
}
