interface RelativeTime {
  unit: 'now' | 'minutes' | 'hours' | 'yesterday' | 'days';
  value: number;
}

/** Returns how long ago a time was, in its largest whole unit. A time in the future counts as now. */
export function relativeTimeUnit(time: Date | string, now = Date.now()): RelativeTime {
  const minutes = Math.floor((now - new Date(time).getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return { unit: 'now', value: 0 };
  if (hours < 1) return { unit: 'minutes', value: minutes };
  if (days < 1) return { unit: 'hours', value: hours };
  return { unit: days === 1 ? 'yesterday' : 'days', value: days };
}
