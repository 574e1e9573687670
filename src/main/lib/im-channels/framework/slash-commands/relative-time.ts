import { t } from '#main/lib/desktop/language.ts';

/** Returns how long ago the time was, as a short text. */
export function formatRelativeTime(date: Date, now = Date.now()): string {
  const minutes = Math.floor((now - date.getTime()) / 60_000);
  if (minutes < 1) return t('channels.slash.time.justNow');
  if (minutes < 60) return t('channels.slash.time.minutesAgo', { count: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return t('channels.slash.time.hoursAgo', { count: hours });
  return t('channels.slash.time.daysAgo', { count: Math.floor(hours / 24) });
}
